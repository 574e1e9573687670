import { readLiteralWords, readShellScript } from './read-script.ts';

export interface PlainCommand {
  /** The program and its arguments, without quotes. */
  words: string[];
  redirection?: { target: string; isAppending: boolean };
}

/**
 * Parses a single command whose words are all literal. Returns undefined for anything that the shell would
 * expand, chain or pipe, because its effect cannot be read from the text.
 */
export function parsePlainCommand(command: string): PlainCommand | undefined {
  const script = readShellScript(command);
  if (!script?.isPlainList || script.commands.length !== 1) return undefined;
  const [{ words: written, assignments, redirections }] = script.commands as [
    (typeof script.commands)[0],
  ];
  const words = readLiteralWords(written);
  const [redirection, ...others] = redirections;
  if (!words || words.length === 0 || assignments.length + others.length > 0) return undefined;
  if (!redirection) return { words };
  const { operator, descriptor, target } = redirection;
  if (target.dynamic || descriptor !== '' || (operator !== '>' && operator !== '>>'))
    return undefined;
  return { words, redirection: { target: target.value, isAppending: operator === '>>' } };
}

/** Returns true if `path.resolve` could disagree with the system, which follows a link before its "..". */
export function hasParentSegment(file: string): boolean {
  return file.split(/[/\\]/).includes('..');
}
