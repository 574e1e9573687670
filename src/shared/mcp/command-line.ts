/**
 * Splits a command line into the program and its arguments, honouring quotes. Returns undefined for an unclosed
 * quote. Backslashes are literal, because Windows paths contain them.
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

/** Quotes a word so that `parseCommandLine` reads it back unchanged. */
export function quoteWord(word: string): string {
  return /^[^\s'"]+$/.test(word) ? word : `'${word.replaceAll("'", `'"'"'`)}'`;
}

function unquote(part: string): string {
  if (part.startsWith("'")) return part.slice(1, -1);
  return part.startsWith('"') ? part.slice(1, -1).replaceAll(String.raw`\"`, '"') : part;
}
