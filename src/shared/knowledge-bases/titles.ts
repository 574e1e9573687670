const maxTitleLength = 80;

/**
 * Returns a notebook's or source's title as one short line without quotes, brackets or control characters. Other
 * people can choose titles, so they must not be able to end a quotation or a tag in what the agent reads.
 */
export function toPlainTitle(title: string): string {
  const line = title
    .replaceAll(/[\p{Cc}\p{Cf}\p{Zl}\p{Zp}\p{Ps}\p{Pe}\p{Pi}\p{Pf}<>"'`:|\\]+/gu, ' ')
    .replaceAll(/\s+/g, ' ')
    .trim();
  const characters = Array.from(line);
  return characters.length > maxTitleLength
    ? `${characters.slice(0, maxTitleLength).join('').trimEnd()}…`
    : line;
}

/** Returns the token by which a message mentions a notebook. */
export function toKnowledgeBaseToken({ id, title }: { id: string; title: string }): string {
  return `@[knowledge-base:${id}:${toPlainTitle(title) || id}]`;
}
