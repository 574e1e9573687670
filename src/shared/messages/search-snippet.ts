const snippetLength = 160;
/** Short enough for the match to stay visible in a truncated line. */
const leadLength = 30;
const queryWord =
  /[\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{scx=Hang}]+|(?:(?![\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{scx=Hang}])[\p{L}\p{M}\p{N}])+/gu;

export interface TextRange {
  start: number;
  end: number;
}

/** Returns every occurrence of the query's words. Like the search index, it ignores case and accents. */
export function findMatches(text: string, query: string): TextRange[] {
  const words = toWordPatterns(query).toSorted((a, b) => b.length - a.length);
  if (words.length === 0) return [];
  return Array.from(removeAccents(text).matchAll(new RegExp(words.join('|'), 'giu')), toRange);
}

/** Returns the first occurrence of the whole query, with any punctuation between its words. */
export function findPhrase(text: string, query: string): TextRange | undefined {
  const phrase = toWordPatterns(query).join(String.raw`[^\p{L}\p{N}]*`);
  const match = phrase ? new RegExp(phrase, 'iu').exec(removeAccents(text)) : null;
  return match ? toRange(match) : undefined;
}

/** Returns one line of plain text around the best match in a Markdown text. */
export function createSnippet(text: string, query: string): string {
  const locate = (source: string): number | undefined =>
    (findPhrase(source, query) ?? findMatches(source, query)[0])?.start;
  // Only the surroundings are converted, because a message can be very long.
  const from = Math.max(0, (locate(text) ?? 0) - 2 * snippetLength);
  const excerpt = text.slice(from, from + 6 * snippetLength).replaceAll(/[^\S\n]+/g, ' ');
  const plain = removeMarkdown(excerpt);
  // The match may be inside of markup, such as the address of a link.
  const line = (locate(plain) === undefined ? excerpt : plain).replaceAll(/\s+/g, ' ').trim();

  const position = locate(line) ?? 0;
  let start = Math.max(0, position - leadLength);
  const space = line.indexOf(' ', start);
  if (start > 0 && space !== -1 && space < position) start = space + 1;
  const shown = line.slice(start, start + snippetLength);
  // Either end may cut an emoji in half.
  return `${from + start > 0 ? '… ' : ''}${shown.replaceAll(/^[\udc00-\udfff]|[\ud800-\udbff]$/g, '')}`;
}

function removeMarkdown(text: string): string {
  return text
    .replaceAll(/!?\[([^\]\n]*)\]\([^)\n]*\)/g, '$1')
    .replaceAll(/^ ?(?:```\w*|#{1,6} |(?:> ?)+|(?:[-*+]|\d+\.) (?:\[[ xX]\] )?)/gm, '')
    .replaceAll(/:?-{3,}:?|\|/g, ' ')
    .replaceAll(/[*`]+|~~|(?<![\p{L}\p{N}])_+|_+(?![\p{L}\p{N}])/gu, '');
}

/** The words hold only letters and digits, so they need no escaping. */
function toWordPatterns(query: string): string[] {
  const words = removeAccents(query).match(queryWord) ?? [];
  // The index matches the beginnings of words: "art" does not find "start".
  return words.map((word) => (/^[a-z]/i.test(word) ? `(?<![a-z])${word}` : word));
}

/** Keeps the length of the text, so that positions apply to the original. */
function removeAccents(text: string): string {
  return text.replaceAll(/[\u00c0-\u024f\u1e00-\u1eff]/g, (letter) => letter.normalize('NFD')[0]!);
}

function toRange(match: RegExpExecArray): TextRange {
  return { start: match.index, end: match.index + match[0].length };
}
