import { lstat, mkdir, rename } from 'node:fs/promises';
import { homedir, userInfo } from 'node:os';
import path from 'node:path';
import { type RunProgram, runProgram } from '#main/lib/system/run-program.ts';
import { createFreedesktopTrash, findDriveRoot, isTaken } from './freedesktop-trash.ts';

/** Moves a file or folder to the system trash. `pinned` is another path of it, which no link can lead elsewhere. */
export type MoveToTrash = (target: string, pinned?: string) => Promise<void>;

export function createTrash(platform = process.platform): MoveToTrash {
  if (platform === 'darwin') return createMacTrash(path.join(homedir(), '.Trash'));
  return platform === 'win32' ? createRecycleBin(runProgram) : createFreedesktopTrash();
}

/** Creates a trash that numbers duplicate names, as macOS does. Each other drive has its own. */
export function createMacTrash(homeTrash: string): MoveToTrash {
  return async (target) => {
    await mkdir(homeTrash, { recursive: true, mode: 0o700 });
    const directory = path.dirname(target);
    const { dev } = await lstat(directory);
    const isAtHome = (await lstat(homeTrash)).dev === dev;
    const trash = isAtHome
      ? homeTrash
      : path.join(await findDriveRoot(directory, dev), '.Trashes', String(userInfo().uid));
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

/**
 * The Recycle Bin is only reachable through a system API. The path is passed in a variable to prevent injection.
 */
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
    // PowerShell also reports success when the user's policy keeps it from doing anything.
    if (exitCode !== 0 || (await isTaken(target)))
      throw new Error(stderr.trim() || 'Failed to move the item to the Recycle Bin');
  };
}
