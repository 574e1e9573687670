const separators = ['\n\n', '\n', ' '];

/**
 * Splits a text into pieces that the platform accepts, at a paragraph, a line or a space if there is one in the second
 * half of a piece. `measure` returns a text's size, by default its length.
 */
export function splitMessageText(
  text: string,
  limit: number,
  measure: (text: string) => number = (piece) => piece.length,
): string[] {
  const pieces: string[] = [];
  let rest = text;
  while (measure(rest) > limit) {
    const length = findSplit(rest, findFittingLength(rest, limit, measure));
    pieces.push(rest.slice(0, length).trimEnd());
    rest = rest.slice(length).replace(/^\s+/, '');
  }
  return [...pieces, rest].filter(Boolean);
}

function findFittingLength(text: string, limit: number, measure: (text: string) => number): number {
  let fits = 1;
  let exceeds = Math.min(text.length, limit + 1);
  while (exceeds - fits > 1) {
    const middle = Math.floor((fits + exceeds) / 2);
    if (measure(text.slice(0, middle)) <= limit) fits = middle;
    else exceeds = middle;
  }
  return fits;
}

function findSplit(text: string, length: number): number {
  for (const separator of separators) {
    const index = text.lastIndexOf(separator, length - separator.length);
    if (index >= length / 2) return index + separator.length;
  }
  // A character outside the basic plane consists of two units, which belong together.
  const last = text.charCodeAt(length - 1);
  return length > 1 && last >= 0xd800 && last < 0xdc00 ? length - 1 : length;
}
