/** Matches a word that the shell passes on unchanged: bare, or quoted without expansions and escapes. */
const literalWord = /[\p{L}\p{N}_./:,@+-]+|'[^'\n]*'|"[^"$`\\!\n]*"/gu;
const word = `(?:${literalWord.source})`;
const plainCommand = new RegExp(
  `^ *(?<words>${word}(?: +${word})*)(?: +(?<operator>>>?) *(?<target>${word}))? *$`,
  'u',
);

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
  const { words, operator, target } = plainCommand.exec(command)?.groups ?? {};
  if (words === undefined) return undefined;
  return {
    words: Array.from(words.matchAll(literalWord), ([each]) => unquote(each)),
    ...(target && { redirection: { target: unquote(target), isAppending: operator === '>>' } }),
  };
}

/** Returns true if `path.resolve` could disagree with the system, which follows a link before its "..". */
export function hasParentSegment(file: string): boolean {
  return file.split(/[/\\]/).includes('..');
}

function unquote(text: string): string {
  return /^['"]/.test(text) ? text.slice(1, -1) : text;
}
