import path from 'node:path';
import { FileAccess } from '#platform/agent-sdk/tools/file-access.ts';
import { hasParentSegment, parsePlainCommand } from './shell-commands/plain-command.ts';
import { isRepeatable } from './repeatable-command.ts';
import { readReplacedFile } from './replaced-file.ts';
import { readShellScript } from './shell-commands/read-script.ts';
import { isDevice, writesFile } from './shell-commands/writes-file.ts';

export interface CommandEffect {
  kind: 'createFile' | 'replaceFile' | 'appendToFile' | 'createFolder';
  /** The real path of the file or folder. */
  path: string;
}

/**
 * Returns what a simple command does to one file, so that the approval need not rely on the model's own
 * description. Returns undefined for every command whose whole effect is not certain.
 */
export async function readCommandEffect(
  command: string,
  directory: string,
): Promise<CommandEffect | undefined> {
  const { words = [], redirection } = parsePlainCommand(command) ?? {};
  const [program = '', ...args] = words;
  const target = redirection ? redirection.target : readSingleOperand(program, args);
  if (target === undefined || hasParentSegment(target) || isDevice(target)) return undefined;
  if (redirection && program !== 'echo' && program !== 'cat') return undefined;

  const file = await new FileAccess(directory)
    .resolve(path.resolve(directory, target))
    .catch(() => undefined);
  if (file === undefined) return undefined;
  if (!(await readReplacedFile(file))) {
    return { kind: program === 'mkdir' ? 'createFolder' : 'createFile', path: file };
  }
  return (
    redirection && { kind: redirection.isAppending ? 'appendToFile' : 'replaceFile', path: file }
  );
}

/** Returns whether the command is known to change no file, wherever it reads. */
export function changesNoFile(command: string): boolean {
  if (!isRepeatable(command) || /\b(?:mkdir|touch)\b/.test(command)) return false;
  const { commands = [] } = readShellScript(command) ?? {};
  return !commands.some(({ redirections }) => redirections.some(writesFile));
}

function readSingleOperand(program: string, args: string[]): string | undefined {
  if (program !== 'touch' && program !== 'mkdir') return undefined;
  const [operand, ...others] = args.filter((arg) => arg !== '-p');
  return others.length > 0 || operand?.startsWith('-') ? undefined : operand;
}
