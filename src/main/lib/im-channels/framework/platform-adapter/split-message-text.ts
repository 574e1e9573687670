const separators = ['\n\n', '\n', ' '];
/** The room for the marks that close a block of code and open it again. In a list, they are indented. */
const fenceReserve = 32;
const lengthOf = (text: string): number => text.length;

/**
 * Splits a text into pieces that the platform accepts, at a paragraph, a line or a space if there is one in the second
 * half of a piece. `measure` returns a text's size, by default its length.
 */
export function splitMessageText(
  text: string,
  limit: number,
  measure: (text: string) => number = lengthOf,
): string[] {
  const pieces: string[] = [];
  let rest = text;
  while (measure(rest) > limit) {
    const length = findSplit(rest, findFittingLength(rest, limit, measure));
    pieces.push(rest.slice(0, length).trimEnd());
    rest = withoutBlankStart(rest.slice(length));
  }
  return [...pieces, rest].filter(Boolean);
}

/** Works like `splitMessageText`, but closes a block of code at the end of a piece and opens it again in the next. */
export function splitMarkdown(
  markdown: string,
  limit: number,
  measure: (text: string) => number = lengthOf,
): string[] {
  if (measure(markdown) <= limit) return [markdown].filter(Boolean);
  const pieces = splitMessageText(markdown, limit - fenceReserve, measure);
  let fence = '';
  return pieces.map((piece, index) => {
    const text = fence ? `${fence}\n${piece}` : piece;
    fence = findOpenFence(text);
    return fence && index < pieces.length - 1 ? `${text}\n${fence}` : text;
  });
}

/** Returns the fence of the block of code in which the text ends, if it does, with the fence's indentation. */
export function findOpenFence(markdown: string): string {
  let open = '';
  // A line with further backticks only contains code.
  for (const [fence] of markdown.matchAll(/^[ \t]*`{3,}(?=[^`\n]*$)/gm)) {
    if (!open) open = fence;
    else if (fence.trim().length >= open.trim().length) open = '';
  }
  return open;
}

/** Removes the blank lines at the start. The first line keeps its indentation, because it can belong to code. */
export function withoutBlankStart(text: string): string {
  return text.replace(/^\s*\n|^\s+$/, '');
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
