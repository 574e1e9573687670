const stemLength = 5;
const segmenter = new Intl.Segmenter('zh', { granularity: 'word' });

/** Returns the words that carry facts: numbers, and words of at least two characters in Chinese or four in others. */
export function extractKeyTokens(texts: readonly string[]): Set<string> {
  const words = texts.flatMap((text) =>
    Array.from(segmenter.segment(text.normalize('NFKC').toLowerCase()))
      .filter(({ isWordLike }) => isWordLike)
      .map(({ segment }) => segment),
  );
  return new Set(words.filter(isKeyToken));
}

/** Returns the share of the text's key words that the material has too, perhaps with another ending. */
export function shareOfWords(text: string, material: string, ignored?: RegExp): number {
  const words = [...extractKeyTokens([text])].filter((word) => !ignored?.test(word));
  if (words.length === 0) return 1;
  const known = new Set(Array.from(extractKeyTokens([material]), toStem));
  return words.filter((word) => known.has(toStem(word))).length / words.length;
}

function toStem(word: string): string {
  return word.slice(0, stemLength);
}

function isKeyToken(word: string): boolean {
  if (/\p{N}/u.test(word)) return true;
  return /\p{Script=Han}|\p{Script=Hiragana}|\p{Script=Katakana}|\p{Script=Hangul}/u.test(word)
    ? word.length >= 2
    : word.length >= 4;
}
