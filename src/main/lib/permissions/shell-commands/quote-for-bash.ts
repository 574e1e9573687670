/** Returns the text as one word that the shell passes on unchanged. */
export function quoteForBash(text: string): string {
  return `'${text.replaceAll("'", String.raw`'\''`)}'`;
}
