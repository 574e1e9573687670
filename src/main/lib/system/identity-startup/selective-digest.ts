import { sha256Hex } from '../digest.ts';

/**
 * Of the JSON text as it is stored, so the order of the keys counts. Confirmed plans and the names of
 * reminder files depend on it; elsewhere `jsonDigest` serves better.
 */
export function selectiveDigest(value: unknown): string {
  return sha256Hex(JSON.stringify(value));
}
