import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { redactSecrets } from '#main/lib/security/vault/redact-secrets.ts';
import { extractKeyTokens } from '../store/key-tokens.ts';

const MEMORY_REFLECTION_TOKEN_RETAIN_THRESHOLD = 0.8;
const minimumThreshold = 0.5;
/** How much the threshold falls when all entries have been merged. */
const reductionAllowance = 0.3;

/** What was remembered before a reflection. */
export interface PreReflectionSnapshot {
  keyTokens: ReadonlySet<string>;
  numbers: ReadonlySet<string>;
  entryCount: number;
}

const log = createCategoryLogger('Reflection');

export function createPreReflectionSnapshot(entries: readonly string[]): PreReflectionSnapshot {
  // Passwords and keys may go.
  const kept = entries.map(redactSecrets);
  const keyTokens = extractKeyTokens(kept);
  return { keyTokens, numbers: extractNumbers(kept), entryCount: entries.length };
}

/** A date may be written in another way, so leading zeros do not count. */
function extractNumbers(entries: readonly string[]): Set<string> {
  const digits = entries.join('\n').normalize('NFKC').match(/\d+/g) ?? [];
  return new Set(digits.map((number) => number.replace(/^0+(?=\d)/, '')));
}

/** Returns why the result must not be kept, or null if it still holds enough of what was remembered. */
export function validatePostReflection(
  { keyTokens, numbers, entryCount }: PreReflectionSnapshot,
  memoryEntriesAfter: readonly string[],
  userEntriesAfter: readonly string[],
): string | null {
  const after = [...memoryEntriesAfter, ...userEntriesAfter];
  const numbersAfter = extractNumbers(after);
  const lost = [...numbers].find((number) => !numbersAfter.has(number));
  if (lost !== undefined) return `The number ${lost} is missing`;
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
