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

/** These programs print what their operands, which are files, hold. With these options, they neither follow links nor wait for more. */
const readers = new Map([
  ['ls', /^-[a-zA-KM-Z]+$/],
  ['cat', /^-[a-zA-Z]+$/],
  ['head', /^-[a-zA-Z\d]+$/],
  ['tail', /^-[a-eg-zA-EG-Z\d]+$/],
  ['wc', /^-[a-zA-Z]+$/],
  ['grep', /^-[a-eg-qs-zA-QS-Z\d]+$/],
]);

const noArguments = /^$/;
const shortOptions = /^(?:-[a-zA-Z]+ )?$/;
const version = /^(?:--version|-V) $/;
/** With such arguments, each followed by a blank, these programs only tell the time or what the computer is like. */
const informers = new Map([
  ['date', /^(?:(?:\+|--date=|--iso-8601|--rfc-3339=|-I).* |--utc |-[uR] )*$/],
  ['hostname', noArguments],
  ['id', shortOptions],
  ['nproc', noArguments],
  ['pwd', shortOptions],
  ['uname', shortOptions],
  ['uptime', noArguments],
  ['whoami', noArguments],
  ['git', version],
  ['node', version],
  ['python3', version],
]);

/**
 * Returns whether a command such as "date; cd reports && head june.md | wc -l" only tells the time and the like, or lists
 * and prints files inside the task's folder and those that the user has attached.
 */
export async function isReadOnly(
  command: string,
  { directory, taskFolder, files, isAttached = () => false }: Place,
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
      const isOpen = (target: string) => isPathInside(taskFolder, target) || isAttached(target);
      if (!targets.every(isOpen)) return false;
      if (program === 'cd') for (const target of targets) folders.add(target);
      if (folders.size > maxFolders) return false;
    }
  }
  return isPathInside(taskFolder, directory);
}

/** Returns the program and the files that it reads, if it can do nothing but print. */
function readCall(command: SimpleCommand): string[] | undefined {
  const [program = '', ...args] = readLiteralWords(command.words) ?? [];
  if (command.assignments.length + command.redirections.length > 0) return undefined;
  if (informers.get(program)?.test(args.map((arg) => `${arg} `).join(''))) return [program];
  const operands = args.filter((arg) => !arg.startsWith('-'));
  if (operands.some(hasParentSegment)) return undefined;
  const options = readers.get(program);
  const isHarmless = options
    ? args.every((arg) => !arg.startsWith('-') || options.test(arg))
    : program === 'cd' && operands.length === 1 && args.length === 1;
  return isHarmless ? [program, ...operands] : undefined;
}
