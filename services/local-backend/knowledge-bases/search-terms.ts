/** Matches a run of letters from scripts that put no spaces between words. */
const unspacedRun = /(?:(?=[\p{L}\p{M}])[\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{scx=Hang}])+/gu;

/** Words that questions contain and answers need not. */
const questionWords = new Set(
  (
    'a an and are as at be by can did do does for from has have how i in is it many me much my of on or our ' +
    'the their this to was we were what when where which who why will with you your ' +
    '什么 怎么 如何 哪些 多少 是否 可以 我们 请问 几天 是什 么是 的是'
  ).split(' '),
);

/**
 * Returns the text as words for the full-text index. A run of CJK letters becomes its overlapping pairs, so that
 * two-character words are found: 喝绿茶 gives 喝绿, 绿茶 and 茶. The last letter stands alone, which lets a search
 * for one letter match the beginning of a term.
 */
export function toIndexedText(text: string): string {
  return text.replaceAll(
    unspacedRun,
    (run) => ` ${[...pairs(run), Array.from(run).at(-1)].join(' ')} `,
  );
}

/** Returns the FTS query that matches any word of a question, or undefined if it has no words. */
export function toIndexQuery(question: string): string | undefined {
  const terms = new Set<string>();
  for (const [run] of question.matchAll(unspacedRun)) {
    if (pairs(run).length === 0) terms.add(`"${run}"*`);
    else for (const pair of pairs(run)) terms.add(`"${pair}"`);
  }
  const spaced = question.replaceAll(unspacedRun, ' ').toLowerCase();
  for (const [word] of spaced.matchAll(/[\p{L}\p{N}]+/gu)) terms.add(`"${word}"`);
  const specific = [...terms].filter((term) => !questionWords.has(term.replaceAll('"', '')));
  const words = specific.length > 0 ? specific : [...terms];
  return words.length > 0 ? words.join(' OR ') : undefined;
}

function pairs(run: string): string[] {
  const letters = Array.from(run);
  return letters.slice(1).map((letter, index) => letters[index]! + letter);
}
