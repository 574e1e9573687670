/** In characters. */
const longestPiece = 1000;
/** The time to lay out a line grows with the square of these. */
const mostDirectionChanges = 10_000;
const longLine = new RegExp(`^.{${2 * mostDirectionChanges},}$`, 'gm');
const rightToLeft = String.raw`\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc`;
const directionChange = new RegExp(`[${rightToLeft}][^${rightToLeft}]*?[a-z\\d]`, 'gi');
/** An invisible character. The browser shows the rest of the line in the order of its letters. */
const leftToRight = '\u202d';

/**
 * Splits a long text into pieces that the browser lays out one by one. The time to wrap a piece grows with the square of
 * its longest word, so one of 100,000 letters would crash the page. So would a line that mixes Hebrew and Latin letters as
 * nobody writes them.
 */
export function splitText(text: string): string | string[] {
  if (text.length <= longestPiece) return text;
  const simple = text.replaceAll(longLine, (line) => {
    const changes = line.match(directionChange)?.length ?? 0;
    return changes > mostDirectionChanges ? leftToRight + line : line;
  });
  return simple.match(/[^]{1,1000}(?:\s|$)|[^]{1,1000}/gu) ?? simple;
}
