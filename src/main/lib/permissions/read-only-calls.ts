import path from 'node:path';
import type { FileAccess } from '#platform/agent-sdk/tools/file-access.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { hasParentSegment } from './shell-commands/plain-command.ts';
import { readLiteralWords, readShellScript } from './shell-commands/read-script.ts';
import type { SimpleCommand } from './shell-commands/shell-command.ts';

const maxFolders = 20;

/** The options with which these programs neither follow links nor wait for more to read. */
const harmlessOptions: Record<string, RegExp> = {
  ls: /^-[a-zA-KM-Z]+$/,
  cat: /^-[a-zA-Z]+$/,
  head: /^-[a-zA-Z\d]+$/,
  tail: /^-[a-eg-zA-EG-Z\d]+$/,
  wc: /^-[a-zA-Z]+$/,
};

/** Returns whether a command such as "cd reports && cat june.md" only lists or prints files inside the task's folder. */
export async function isReadOnly(
  command: string,
  { directory, taskFolder, files }: { directory: string; taskFolder: string; files: FileAccess },
): Promise<boolean> {
  const script = readShellScript(command);
  if (!script?.isPlainList || script.commands.length === 0) return false;
  const calls = script.commands.map(readCall);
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

/** Returns the program and its operands if it can do nothing but list or print them. */
function readCall(command: SimpleCommand): string[] | undefined {
  const [program = '', ...args] = readLiteralWords(command.words) ?? [];
  if (command.assignments.length + command.redirections.length > 0) return undefined;
  const operands = args.filter((arg) => !arg.startsWith('-'));
  if (operands.some(hasParentSegment)) return undefined;
  const options = Object.hasOwn(harmlessOptions, program) ? harmlessOptions[program] : undefined;
  const isHarmless = options
    ? args.every((arg) => !arg.startsWith('-') || options.test(arg))
    : operands.length === args.length && args.length === { pwd: 0, cd: 1 }[program];
  return isHarmless ? [program, ...operands] : undefined;
}
