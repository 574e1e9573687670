import path from 'node:path';
import type { FileAccess } from '#platform/agent-sdk/tools/file-access.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { hasParentSegment } from './shell-commands/plain-command.ts';
import { readLiteralWords, readShellScript } from './shell-commands/read-script.ts';
import type { SimpleCommand } from './shell-commands/shell-command.ts';

interface Place {
  directory: string;
  taskFolder: string;
  files: FileAccess;
  /** Returns whether the user has attached the file with this real path, and so lets the agent read it. */
  isAttached?: (file: string) => boolean;
}

const maxFolders = 20;

/**
 * These programs print what their operands, which are files, hold. With these options, they neither search folders, follow
 * links nor wait for more.
 */
const readers = new Map([
  ['ls', /^-[a-zA-KM-Z]+$/],
  ['cat', /^-[a-zA-Z]+$/],
  ['head', /^-[a-zA-Z\d]+$/],
  ['tail', /^-[a-eg-zA-EG-Z\d]+$/],
  ['wc', /^-[a-zA-Z]+$/],
  ['grep', /^-[abceg-qs-zA-QS-Z\d]+$/],
]);

const noArguments = (args: string[]): boolean => args.length === 0;
const oneOption = (args: string[]): boolean => /^(?:-[a-zA-Z]+)?$/.test(args.join(' '));
const version = (args: string[]): boolean => /^(?:--version|-V)$/.test(args.join(' '));
const dateArgument = /^(?:\+|--date=|--iso-8601|--rfc-3339=|-I|--utc$|-[uR]$)/;
/** With such arguments, these programs only tell the time or what the computer is like. */
const informers = new Map([
  ['date', (args: string[]) => args.every((arg) => dateArgument.test(arg))],
  ['hostname', noArguments],
  ['id', oneOption],
  ['nproc', noArguments],
  ['pwd', oneOption],
  ['uname', oneOption],
  ['uptime', noArguments],
  ['whoami', noArguments],
  ['git', version],
  ['node', version],
  ['python3', version],
]);

/**
 * Returns the real paths that a command such as "date; cd reports && head june.md | wc -l" reads, if it only tells the time
 * and the like, or lists and prints files inside the task's folder and those that the user has attached. Returns undefined
 * for any other command.
 */
export async function listReadFiles(
  command: string,
  { directory, taskFolder, files, isAttached = () => false }: Place,
): Promise<string[] | undefined> {
  const script = readShellScript(command);
  if (!script?.isPlainList || script.commands.length === 0) return undefined;
  const calls = script.commands.map(readCall);
  // If a "cd" fails, the rest runs in the previous folder, so every possible folder is checked.
  const folders = new Set([directory]);
  const read = new Set<string>();
  for (const call of calls) {
    if (!call) return undefined;
    const [program, ...words] = call;
    for (const word of words) {
      const targets = await Promise.all(
        Array.from(folders, (place) => files.resolve(path.resolve(place, word)).catch(() => '/')),
      );
      const isOpen = (target: string) => isPathInside(taskFolder, target) || isAttached(target);
      if (!targets.every(isOpen)) return undefined;
      for (const target of targets) {
        read.add(target);
        if (program === 'cd') folders.add(target);
      }
      if (folders.size > maxFolders) return undefined;
    }
  }
  return isPathInside(taskFolder, directory) ? [...read] : undefined;
}

/** Returns the program and the files that it reads, if it can do nothing but print. */
function readCall(command: SimpleCommand): string[] | undefined {
  const [program = '', ...args] = readLiteralWords(command.words) ?? [];
  if (command.assignments.length + command.redirections.length > 0) return undefined;
  if (informers.get(program)?.(args)) return [program];
  const operands = args.filter((arg) => !arg.startsWith('-'));
  if (operands.some(hasParentSegment)) return undefined;
  const options = readers.get(program);
  const isHarmless = options
    ? args.every((arg) => !arg.startsWith('-') || options.test(arg))
    : program === 'cd' && operands.length === 1 && args.length === 1;
  return isHarmless ? [program, ...operands] : undefined;
}
