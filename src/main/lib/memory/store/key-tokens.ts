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

function isKeyToken(word: string): boolean {
  if (/\p{N}/u.test(word)) return true;
  return /\p{Script=Han}|\p{Script=Hiragana}|\p{Script=Katakana}|\p{Script=Hangul}/u.test(word)
    ? word.length >= 2
    : word.length >= 4;
}
