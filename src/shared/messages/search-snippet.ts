const snippetLength = 160;
/** A text that somebody has pasted is found by its beginning. The whole one would make a pattern that takes minutes. */
const maxQueryLength = 300;
/** Short enough for the match to stay visible in a truncated line. */
const leadLength = 30;
/** A letter of a script that puts no spaces between words. */
const unspaced = String.raw`[\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{scx=Hang}]`;
const queryWord = new RegExp(String.raw`${unspaced}+|(?:(?!${unspaced})[\p{L}\p{M}\p{N}])+`, 'gu');

/** Matches the beginnings of markup whose letters and digits are not shown where they stand: links and lists. */
const hiddenText = /\]\(|^ ?\d+\. /m;

export interface TextRange {
  start: number;
  end: number;
}

// All searches agree on what matches: the global one, the one inside of a conversation, and the highlighting. Case,
// accents, punctuation and markup make no difference.

/** Returns every occurrence of the query's words. Those inside of other words count only if there are no others. */
export function findMatches(text: string, query: string): TextRange[] {
  const words = toWords(query).toSorted((a, b) => b.length - a.length);
  if (words.length === 0) return [];
  const plain = removeAccents(text);
  const find = (patterns: string[]) =>
    Array.from(plain.matchAll(new RegExp(spellBothWays(patterns.join('|')), 'giu')), toRange);
  const matches = find(words.map(atWordStart));
  return matches.length > 0 ? matches : find(words);
}

/** Returns the first occurrence of the whole query, preferably at the beginning of a word. */
export function findPhrase(text: string, query: string): TextRange | undefined {
  const words = toWords(query);
  if (words.length === 0) return undefined;
  const plain = removeAccents(text);
  // Only the scripts without spaces can change into another one in the middle of a word.
  const gap = String.raw`(?:[^\p{L}\p{N}]+|(?<=${unspaced})|(?=${unspaced}))`;
  const find = (patterns: string[]) =>
    new RegExp(spellBothWays(patterns.join(gap)), 'iu').exec(plain);
  const match = find(words.map(atWordStart)) ?? find(words);
  return match ? toRange(match) : undefined;
}

/** Returns a test for Markdown texts that show the whole query. It is made for very many texts. */
export function createPhraseTest(query: string): (text: string) => boolean {
  const words = toWords(query).map(foldLetters);
  const isPlain = /^[\p{L}\p{M}\p{N}]/u.test(words[0] ?? '');
  return (text) => {
    const plain = foldLetters(text);
    // Most texts lack a word, and searching for it takes a fraction of the time of a pattern.
    if (isPlain && !words.every((word) => plain.includes(word))) return false;
    if (isPlain && words.length === 1) return true;
    if (findPhrase(text, query)) return true;
    return hiddenText.test(text) && findPhrase(removeMarkdown(text), query) !== undefined;
  };
}

/** Returns whether the text contains all words of the query, in any order. */
export function containsWords(text: string, query: string): boolean {
  const plain = foldLetters(text);
  const words = foldLetters(query).split(/\s+/).filter(Boolean);
  return words.length > 0 && words.every((word) => plain.includes(word));
}

/** Returns one line of plain text around the best match in a Markdown text, or from its beginning. */
export function createSnippet(text: string, query: string): string {
  const locate = (source: string): number | undefined =>
    (findPhrase(source, query) ?? findMatches(source, query)[0])?.start;
  // Only the surroundings are converted, because a message can be very long.
  const from = Math.max(0, (locate(text) ?? 0) - 2 * snippetLength);
  const excerpt = text.slice(from, from + 6 * snippetLength).replaceAll(/[^\S\n]+/g, ' ');
  const plain = removeMarkdown(excerpt);
  // The match may be inside of markup, such as the address of a link.
  const isInMarkup = locate(plain) === undefined && locate(excerpt) !== undefined;
  const line = (isInMarkup ? excerpt : plain).replaceAll(/\s+/g, ' ').trim();

  const position = locate(line) ?? 0;
  let start = Math.max(0, position - leadLength);
  const space = line.indexOf(' ', start);
  if (start > 0 && space !== -1 && space < position) start = space + 1;
  const shown = line.slice(start, start + snippetLength);
  // Either end may cut an emoji in half.
  return `${from + start > 0 ? '… ' : ''}${shown.replaceAll(/^[\udc00-\udfff]|[\ud800-\udbff]$/g, '')}`;
}

/** Longer runs of words around a match are cut. */
const excerptLength = 60;
const notation = String.raw`\n\t/\\{}[\]<>"'\x60|=;`;
const wordsBefore = new RegExp(`(?<![^${notation}])[^${notation}]*$`);
const wordsAfter = new RegExp(`^[^${notation}]*`);

/**
 * Returns the file name or the words in which a command or its output has the best match. The notation around them is
 * hard to read.
 */
export function createCommandSnippet(text: string, query: string): string {
  const match = findPhrase(text, query) ?? findMatches(text, query)[0];
  if (!match) return '';
  const [lead] = wordsBefore.exec(
    text.slice(Math.max(0, match.start - excerptLength), match.start),
  )!;
  const [tail] = wordsAfter.exec(text.slice(match.end, match.end + excerptLength))!;
  const found = text.slice(match.start, match.end);
  const name = `${/(?<!\S)\S*$/.exec(lead)![0]}${found}${/^\S*/.exec(tail)![0]}`;
  const isFileName = /\.[a-z]\w{1,4}$/i.test(name);
  return isFileName ? name : `${lead}${found}${tail}`.replaceAll(/\s+/g, ' ').trim();
}

function removeMarkdown(text: string): string {
  return text
    .replaceAll(/!?\[([^[\]\n]*)\]\((?:(?!\]\()[^)\n])*\)/g, '$1')
    .replaceAll(/^ ?(?:```\w*|#{1,6} |(?:> ?)+|(?:[-*+]|\d+\.) (?:\[[ xX]\] )?)/gm, '')
    .replaceAll(/:?-{3,}:?|\|/g, ' ')
    .replaceAll(/[*`]+|~~|(?<![\p{L}\p{N}])_+|_+(?![\p{L}\p{N}])/gu, '');
}

/** Returns the patterns of the query's words. A query without any, such as "€", stands for itself. */
function toWords(query: string): string[] {
  const start = query.trim().slice(0, maxQueryLength);
  const literal = start.replaceAll(/[\\^$.*+?()[\]{}|]/g, String.raw`\$&`);
  return removeAccents(start).match(queryWord) ?? (literal ? [literal] : []);
}

/** The index matches the beginnings of words: "art" does not find "start". */
function atWordStart(word: string): string {
  return /^[a-z]/i.test(word) ? `(?<![a-z])${word}` : word;
}

/** Keeps the length of the text, so that positions apply to the original. */
function removeAccents(text: string): string {
  return text.replaceAll(/[\u00c0-\u024f\u1e00-\u1eff]/g, (letter) => letter.normalize('NFD')[0]!);
}

/** Has a pattern match "Straße" and "Strasse", whichever of them it names. */
function spellBothWays(pattern: string): string {
  return pattern.replaceAll(/ss|ß/gi, '(?:ss|ß)');
}

/** Returns what remains of the text when case, accents and the two spellings of "ß" make no difference. */
function foldLetters(text: string): string {
  return removeAccents(text).toLowerCase().replaceAll('ß', 'ss');
}

function toRange(match: RegExpExecArray): TextRange {
  return { start: match.index, end: match.index + match[0].length };
}
