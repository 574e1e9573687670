/**
 * Removes the characters that match `unwanted` from both ends. For a text that others have written, an expression such as
 * `/[.\s]+$/` is no substitute, since it takes time by the square of the length of a run.
 */
export function trimText(text: string, unwanted: RegExp): string {
  let start = 0;
  while (start < text.length && unwanted.test(text[start]!)) start += 1;
  return trimTextEnd(text.slice(start), unwanted);
}

/** Removes the characters that match `unwanted` from the end. */
export function trimTextEnd(text: string, unwanted: RegExp): string {
  let end = text.length;
  while (end > 0 && unwanted.test(text[end - 1]!)) end -= 1;
  return text.slice(0, end);
}
