import { access, constants } from 'node:fs/promises';
import { readProgramOutput } from '#main/lib/system/program-output.ts';
import { runProgram as runSystemProgram } from '#main/lib/system/run-program.ts';
import { FileOperationError, withSystemFileAccess } from '../access/system-file-access.ts';
import { toPowerShellArguments } from './powershell.ts';

const macScript = `
ObjC.import('AppKit');
function run([file]) {
  const board = $.NSPasteboard.generalPasteboard;
  board.clearContents;
  if (!board.writeObjects($([$.NSURL.fileURLWithPath(file)]))) throw new Error('Refused');
}`;

const commands: Record<string, ((file: string) => [string, string[]]) | undefined> = {
  darwin: (file) => ['osascript', ['-l', 'JavaScript', '-e', macScript, file]],
  win32: (file) => [
    'powershell.exe',
    toPowerShellArguments('Set-Clipboard -LiteralPath $data.file', { file }),
  ],
};

/** Puts a file on the system clipboard, so that it can be pasted into a folder or a mail. */
export async function copyFileReference(
  resolvePath: () => Promise<string>,
  assertCurrent?: () => void,
  { platform = process.platform, runProgram = runSystemProgram } = {},
): Promise<void> {
  const command = commands[platform];
  if (!command) {
    const message = 'Native file copy is unavailable on this platform';
    throw new FileOperationError('CAPABILITY_UNAVAILABLE', message);
  }
  await withSystemFileAccess(async () => {
    const file = await resolvePath();
    await access(file, constants.R_OK);
    assertCurrent?.();
    await readProgramOutput(runProgram, ...command(file), { timeout: 10_000 }).catch(
      (cause: unknown) => {
        throw new FileOperationError('FILE_OPERATION_FAILED', 'Native file copy failed', cause);
      },
    );
  }, assertCurrent);
}
