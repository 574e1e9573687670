import type { ShellKind, ShellScript, ShellWord } from './shell-command.ts';
import { ShellParser, UnreadableCommand } from './shell-parser.ts';

/** A longer command counts as unreadable. */
const maxLength = 200_000;
const hostShellKind: ShellKind = process.platform === 'win32' ? 'git-bash' : 'posix';

/** Returns undefined if the command cannot be read, in which case it may do anything. */
export function readShellScript(
  command: string,
  shellKind: ShellKind = hostShellKind,
): ShellScript | undefined {
  const text = shellKind === 'git-bash' ? command.replaceAll('\r\n', '\n') : command;
  if (text.length > maxLength || text.includes('\0')) return undefined;
  try {
    return new ShellParser(text).parse();
  } catch (error) {
    if (error instanceof UnreadableCommand) return undefined;
    throw error;
  }
}

/** Returns the text of words that the shell passes on unchanged, or undefined if it replaces one of them. */
export function readLiteralWords(words: readonly ShellWord[]): string[] | undefined {
  return words.some(({ dynamic }) => dynamic) ? undefined : words.map(({ value }) => value);
}
