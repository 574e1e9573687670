const defaultLimit = 4000;

/** Splits a long text at line breaks or spaces. Returns no chunk for a blank text. */
export function chunkText(text: string, limit = defaultLimit): string[] {
  if (!text.trim()) return [];
  const chunks: string[] = [];
  let rest = text;
  while (rest.length > limit) {
    const head = rest.slice(0, limit);
    const lineBreak = head.lastIndexOf('\n');
    const found = lineBreak > 0 ? lineBreak : head.lastIndexOf(' ');
    const cut = found > 0 ? found : endOfLastCharacter(head);
    const chunk = rest.slice(0, cut).trimEnd();
    if (chunk) chunks.push(chunk);
    rest = rest.slice(cut).trimStart();
  }
  if (rest) chunks.push(rest);
  return chunks;
}

/** A character outside the basic plane consists of two units, which belong together. */
function endOfLastCharacter(text: string): number {
  const { length } = text;
  return length > 1 && /[\uD800-\uDBFF]$/.test(text) ? length - 1 : length;
}
