/** In characters. A Markdown parser would need seconds or minutes for a longer paragraph with many marks. */
const longestParagraph = 8000;
/** A parser compares each of them with all others. */
const mostMarks = 1000;
const startOfParagraph = /\n(?=[ \t>]*(?:\n|[-*+#|]|\d+[.)]))/;

/** Matches excessive nesting of quotes and lists, which would take a parser minutes. */
const deepNesting = /^[ \t]*(?:(?:>|(?:[-*+]|\d{1,9}[.)])(?=[ \t]))[ \t]*){100}/gm;

/** An invisible character that ends a row of marks. Remove it from the result. */
export const invisibleBlank = '\uFEFF';

/** Returns whether the text has a paragraph that nobody writes by hand. It is data or a log, and must not be parsed. */
export function hasLongParagraph(markdown: string): boolean {
  return (
    markdown.length > mostMarks &&
    markdown
      .split(startOfParagraph)
      .some((text) => text.length > longestParagraph || text.split(/[*_~`]/).length > mostMarks)
  );
}

/** Makes text of the marks after the first hundred of a line. */
export function limitNesting(markdown: string): string {
  return markdown.replaceAll(deepNesting, `$&${invisibleBlank}`);
}
