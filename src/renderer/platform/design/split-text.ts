/** In characters. */
const longestPiece = 1000;

/**
 * Splits a long text into pieces that the browser lays out one by one. The time to wrap a piece grows with the square of
 * its longest word, so one of 100,000 letters would crash the page.
 */
export function splitText(text: string): string | string[] {
  if (text.length <= longestPiece) return text;
  return text.match(/[^]{1,1000}(?:\s|$)|[^]{1,1000}/gu) ?? text;
}
