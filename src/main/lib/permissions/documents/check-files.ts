import { lstat, readFile } from 'node:fs/promises';
import path from 'node:path';
import { resolveJudgedEntry } from '#platform/system/judged-path.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { checkFolderMark, checkFolderName } from '#shared/files/check-folder.ts';
import { hasParentSegment } from '../shell-commands/plain-command.ts';
import { readLiteralWords, readShellScript } from '../shell-commands/read-script.ts';

const forceOrRecursive = /^(?:-[rRfv]+|--recursive|--force)$/;

/** Returns whether the entry is a folder in the task that an office script has made for files to check a result with. */
export async function isOwnCheckFolder(entry: string, taskFolder: string): Promise<boolean> {
  if (path.basename(entry) !== checkFolderName || !isPathInside(taskFolder, entry)) return false;
  try {
    const mark = path.join(entry, '.gitignore');
    return (await lstat(entry)).isDirectory() && (await readFile(mark, 'utf8')) === checkFolderMark;
  } catch {
    return false;
  }
}

/** Returns whether a command such as "rm -r .check" deletes nothing but such folders. */
export async function isCheckCleanUp(
  command: string,
  { directory, taskFolder }: { directory: string; taskFolder: string },
): Promise<boolean> {
  const script = readShellScript(command);
  const [call, ...others] = script?.isPlainList ? script.commands : [];
  if (!call || others.length + call.assignments.length + call.redirections.length > 0) return false;
  const [program, ...args] = readLiteralWords(call.words) ?? [];
  const targets = args.filter((arg) => !forceOrRecursive.test(arg));
  if (program !== 'rm' || targets.length === 0 || targets.some(hasParentSegment)) return false;
  const areOwn = targets.map(async (target) =>
    isOwnCheckFolder(await resolveJudgedEntry(target, directory), taskFolder),
  );
  return (await Promise.all(areOwn).catch(() => [false])).every(Boolean);
}
