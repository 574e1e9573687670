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
    .map((word) => {
      const spellings = spellBothWays(word);
      return toAlternatives(spellings, findTerms) ?? anyOf(spellings.map(toPhrase));
    })
    .join(' AND ');
}

/**
 * Names the terms that begin with one of the spellings. For a prefix, SQLite first merges all entries of these terms; for a list of
 * terms it yields the newest entry at once, which is 20 times faster for a frequent word.
 */
function toAlternatives(spellings: readonly string[], findTerms: TermLookup): string | undefined {
  const terms: string[] = [];
  for (const word of spellings) {
    if (word.length < minPrefixLength || !/^[a-z0-9ß]+$/i.test(word)) return undefined;
    const found = findTerms(word.toLowerCase());
    if (!found) return undefined;
    terms.push(...found);
  }
  return terms.length > 0 ? anyOf(terms.map((term) => `"${term}"`)) : undefined;
}

const anyOf = (terms: readonly string[]): string => `(${terms.join(' OR ')})`;

/** Returns the ways to write the word with "ss" and "ß": "Wasserstrasse" is found as "Wasserstraße". */
function spellBothWays(word: string): string[] {
  const [first = '', ...others] = word.split(/ss|ß/i);
  // Each further place doubles the spellings.
  if (others.length > 3) return [word];
  return others.reduce(
    (starts, part) => starts.flatMap((start) => [`${start}ss${part}`, `${start}ß${part}`]),
    [first],
  );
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
