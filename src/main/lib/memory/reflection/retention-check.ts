import { createCategoryLogger } from '#main/lib/logging/logger.ts';

const MEMORY_REFLECTION_TOKEN_RETAIN_THRESHOLD = 0.8;
const minimumThreshold = 0.5;
/** How much the threshold falls when all entries have been merged. */
const reductionAllowance = 0.3;

/** What was remembered before a reflection. */
export interface PreReflectionSnapshot {
  keyTokens: ReadonlySet<string>;
  entryCount: number;
}

const segmenter = new Intl.Segmenter('zh', { granularity: 'word' });
const log = createCategoryLogger('Reflection');

export function createPreReflectionSnapshot(entries: readonly string[]): PreReflectionSnapshot {
  return { keyTokens: extractKeyTokens(entries), entryCount: entries.length };
}

/** Returns the words that carry facts: numbers, and words of at least two characters in Chinese or four in others. */
export function extractKeyTokens(entries: readonly string[]): Set<string> {
  const words = entries.flatMap((entry) =>
    Array.from(segmenter.segment(entry.normalize('NFKC').toLowerCase()))
      .filter(({ isWordLike }) => isWordLike)
      .map(({ segment }) => segment),
  );
  return new Set(words.filter(isKeyToken));
}

/** Returns why the result must not be kept, or null if it still holds enough of what was remembered. */
export function validatePostReflection(
  { keyTokens, entryCount }: PreReflectionSnapshot,
  memoryEntriesAfter: readonly string[],
  userEntriesAfter: readonly string[],
): string | null {
  const after = [...memoryEntriesAfter, ...userEntriesAfter];
  const tokensAfter = extractKeyTokens(after);
  const total = keyTokens.size;
  if (total === 0) return null;
  const retained = [...keyTokens].filter((token) => tokensAfter.has(token)).length;
  const retainRate = retained / total;
  const reductionRatio = entryCount === 0 ? 0 : Math.max(0, 1 - after.length / entryCount);
  const effectiveThreshold = Math.max(
    minimumThreshold,
    MEMORY_REFLECTION_TOKEN_RETAIN_THRESHOLD - reductionAllowance * reductionRatio,
  );
  if (retainRate < effectiveThreshold) {
    return (
      `token_retain_rate=${retainRate.toFixed(3)} < ${effectiveThreshold.toFixed(3)} ` +
      `(retained=${retained}/${total}, entries: ${entryCount}→${after.length}, ` +
      `threshold adjusted from ${MEMORY_REFLECTION_TOKEN_RETAIN_THRESHOLD})`
    );
  }
  log.debug('[Reflection:memory] Token validation passed', {
    retainRate: retainRate.toFixed(3),
    effectiveThreshold: effectiveThreshold.toFixed(3),
    reductionRatio: reductionRatio.toFixed(3),
    retained,
    total,
    entriesBefore: entryCount,
    entriesAfter: after.length,
  });
  return null;
}

function isKeyToken(word: string): boolean {
  if (/\p{N}/u.test(word)) return true;
  return /\p{Script=Han}|\p{Script=Hiragana}|\p{Script=Katakana}|\p{Script=Hangul}/u.test(word)
    ? word.length >= 2
    : word.length >= 4;
}
