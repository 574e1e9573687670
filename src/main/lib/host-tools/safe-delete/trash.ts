import { lstat, mkdir, rename } from 'node:fs/promises';
import { homedir } from 'node:os';
import path from 'node:path';
import { type RunProgram, runProgram } from '#main/lib/system/run-program.ts';
import { errorCode } from '#shared/errors.ts';
import { createFreedesktopTrash } from './freedesktop-trash.ts';

/** Puts a file or folder where the user's file manager shows it as deleted and brings it back. */
export type MoveToTrash = (target: string) => Promise<void>;

export function createTrash(platform = process.platform): MoveToTrash {
  if (platform === 'darwin') return createMacTrash(path.join(homedir(), '.Trash'));
  return platform === 'win32' ? createRecycleBin(runProgram) : createFreedesktopTrash();
}

/** One folder, in which names are made different like the Finder does it. */
export function createMacTrash(trash: string): MoveToTrash {
  return async (target) => {
    await mkdir(trash, { recursive: true, mode: 0o700 });
    const { name, ext } = path.parse(target);
    for (let number = 1; ; number += 1) {
      const place = path.join(trash, number === 1 ? name + ext : `${name} ${number}${ext}`);
      if (await isTaken(place)) continue;
      await rename(target, place);
      return;
    }
  };
}

async function isTaken(place: string): Promise<boolean> {
  try {
    await lstat(place);
    return true;
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return false;
    throw error;
  }
}

/** Windows lets only its own functions put something there. The path never becomes a part of the command. */
const recycle = `
$ErrorActionPreference = 'Stop'
Add-Type -AssemblyName Microsoft.VisualBasic
$target = $env:DELETE_TARGET
$files = [Microsoft.VisualBasic.FileIO.FileSystem]
if ([System.IO.Directory]::Exists($target)) { $files::DeleteDirectory($target, 'OnlyErrorDialogs', 'SendToRecycleBin') }
else { $files::DeleteFile($target, 'OnlyErrorDialogs', 'SendToRecycleBin') }
`;

export function createRecycleBin(run: RunProgram): MoveToTrash {
  return async (target) => {
    const command = Buffer.from(recycle, 'utf16le').toString('base64');
    const { exitCode, stderr } = await run(
      'powershell.exe',
      ['-NoProfile', '-NonInteractive', '-EncodedCommand', command],
      { env: { ...process.env, DELETE_TARGET: target } },
    );
    if (exitCode !== 0) throw new Error(stderr.trim() || 'The recycle bin has not taken it');
  };
}
