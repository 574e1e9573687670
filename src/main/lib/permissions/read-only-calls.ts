import path from 'node:path';
import type { FileAccess } from '#platform/agent-sdk/tools/file-access.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { hasParentSegment } from './shell-commands/plain-command.ts';
import { readLiteralWords, readShellScript } from './shell-commands/read-script.ts';
import type { SimpleCommand } from './shell-commands/shell-command.ts';

const maxFolders = 20;

/** Returns whether a command such as "cd reports && ls -l" only lists files inside the task's folder. */
export async function isReadOnly(
  command: string,
  { directory, taskFolder, files }: { directory: string; taskFolder: string; files: FileAccess },
): Promise<boolean> {
  const script = readShellScript(command);
  if (!script?.isPlainList || script.commands.length === 0) return false;
  const calls = script.commands.map(readListing);
  // If a "cd" fails, the rest runs in the previous folder, so every possible folder is checked.
  const folders = new Set([directory]);
  for (const call of calls) {
    if (!call) return false;
    const [program, ...words] = call;
    for (const word of words) {
      const targets = await Promise.all(
        Array.from(folders, (place) => files.resolve(path.resolve(place, word)).catch(() => '/')),
      );
      if (!targets.every((target) => isPathInside(taskFolder, target))) return false;
      if (program === 'cd') for (const target of targets) folders.add(target);
      if (folders.size > maxFolders) return false;
    }
  }
  return isPathInside(taskFolder, directory);
}

/** Returns the words of pwd, cd or ls without the options. "ls -L" is excluded because it follows links. */
function readListing(command: SimpleCommand): string[] | undefined {
  const [program = '', ...args] = readLiteralWords(command.words) ?? [];
  if (command.assignments.length + command.redirections.length > 0) return undefined;
  const paths = args.filter((arg) => !arg.startsWith('-'));
  if (paths.some((file) => path.isAbsolute(file) || hasParentSegment(file))) return undefined;
  const isListing =
    program === 'ls'
      ? args.every((arg) => !arg.startsWith('-') || /^-[a-zA-KM-Z]+$/.test(arg))
      : paths.length === args.length && args.length === { pwd: 0, cd: 1 }[program];
  return isListing ? [program, ...paths] : undefined;
}
