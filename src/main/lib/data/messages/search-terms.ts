/** A row of letters from scripts that put no spaces between words. */
const unspacedRun = /(?:(?=[\p{L}\p{M}])[\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{scx=Hang}])+/gu;
/** Most texts hold nothing from these scripts, and this is much faster to find out. */
const beyondEuropean = /[\u1100-\u11ff\u2e80-\uffff]/;

/**
 * The text with spaces between its terms. The index finds whole terms, so a run of Chinese or Japanese
 * becomes its pairs of neighbours and then its characters: 数据库 is 数据, 据库, 数, 据 and 库. A word of any
 * length is then one term or a few that follow each other.
 */
export function toIndexedText(text: string): string {
  if (!beyondEuropean.test(text)) return text;
  return text.replaceAll(unspacedRun, (run) => {
    const characters = Array.from(run);
    return ` ${[...pairs(characters), ...characters].join(' ')} `;
  });
}

/** What to ask the index for texts that hold all words of the query, or undefined when it has none. */
export function toIndexQuery(query: string): string | undefined {
  const words = query
    .replaceAll(unspacedRun, ' $& ')
    .split(/[\s"\0]+/)
    .filter((word) => /[\p{L}\p{N}]/u.test(word));
  return words.length > 0 ? words.map(toPhrase).join(' ') : undefined;
}

function toPhrase(word: string): string {
  if (word.search(unspacedRun) !== -1) {
    const characters = Array.from(word);
    return `"${characters.length > 1 ? pairs(characters).join(' ') : word}"`;
  }
  // "report" finds "reports" too. The beginnings of very short words stand for too many others.
  return `"${word}"${word.length > 3 ? '*' : ''}`;
}

function pairs(characters: readonly string[]): string[] {
  return characters.slice(1).map((character, index) => characters[index]! + character);
}
