/**
 * The program and its arguments, as people write them in a terminal: quotes keep a word with blanks
 * together. Undefined when a quote has no end. A backslash stands for itself, since Windows paths have many.
 */
export function parseCommandLine(text: string): string[] | undefined {
  const words: string[] = [];
  let word: string | undefined;
  for (const [part] of text.matchAll(/\s+|'[^']*'|"(?:\\"|[^"])*"|[^\s'"]+|['"]/g)) {
    if (part === '"' || part === "'") return undefined;
    if (/^\s/.test(part)) {
      if (word !== undefined) words.push(word);
      word = undefined;
    } else {
      word = (word ?? '') + unquote(part);
    }
  }
  return word === undefined ? words : [...words, word];
}

/** Reads as the same word again. */
export function quoteWord(word: string): string {
  return /^[^\s'"]+$/.test(word) ? word : `'${word.replaceAll("'", `'"'"'`)}'`;
}

function unquote(part: string): string {
  if (part.startsWith("'")) return part.slice(1, -1);
  return part.startsWith('"') ? part.slice(1, -1).replaceAll(String.raw`\"`, '"') : part;
}
