/** Matches a run of letters from scripts that put no spaces between words. */
const unspacedRun = /(?:(?=[\p{L}\p{M}])[\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{scx=Hang}])+/gu;
const minPrefixLength = 4;
/** A cheap pre-check: most texts contain none of those scripts. */
const mayContainCjk = /[\u1100-\u11ff\u2e80-\uffff]/;

/**
 * Returns the text with spaces between its index terms. A run of CJK letters becomes its bigrams followed by its
 * characters: 数据库 gives 数据, 据库, 数, 据 and 库. A word of any length then matches as one term or as a phrase.
 */
export function toIndexedText(text: string): string {
  if (!mayContainCjk.test(text)) return text;
  return text.replaceAll(unspacedRun, (run) => {
    const characters = Array.from(run);
    return ` ${[...pairs(characters), ...characters].join(' ')} `;
  });
}

/** Lists the index's terms that begin with `prefix`, or returns undefined if they are too many. */
export type TermLookup = (prefix: string) => string[] | undefined;

/** A text that somebody has pasted is found by its first words. All of them would hold up the application for minutes. */
const maxWords = 30;

/** Returns the FTS query that requires the words of `query`, or undefined if it has none. */
export function toIndexQuery(query: string, findTerms: TermLookup): string | undefined {
  const words = query
    .replaceAll(unspacedRun, ' $& ')
    .split(/[\s"\0]+/)
    .filter((word) => /[\p{L}\p{N}]/u.test(word));
  if (words.length === 0) return undefined;
  return words
    .slice(0, maxWords)
    .map((word) => toAlternatives(word, findTerms) ?? toPhrase(word))
    .join(' AND ');
}

/**
 * Names the terms that begin with the word. For a prefix, SQLite first merges all entries of these terms; for a list of
 * terms it yields the newest entry at once, which is 20 times faster for a frequent word.
 */
function toAlternatives(word: string, findTerms: TermLookup): string | undefined {
  if (word.length < minPrefixLength || !/^[a-z0-9]+$/i.test(word)) return undefined;
  const terms = findTerms(word.toLowerCase());
  if (!terms || terms.length === 0) return undefined;
  return `(${terms.map((term) => `"${term}"`).join(' OR ')})`;
}

function toPhrase(word: string): string {
  if (word.search(unspacedRun) !== -1) {
    const characters = Array.from(word);
    return `"${characters.length > 1 ? pairs(characters).join(' ') : word}"`;
  }
  // Prefix matching lets "report" find "reports". Short words would match too much, so they must match exactly.
  return `"${word}"${word.length < minPrefixLength ? '' : '*'}`;
}

function pairs(characters: readonly string[]): string[] {
  return characters.slice(1).map((character, index) => characters[index]! + character);
}
