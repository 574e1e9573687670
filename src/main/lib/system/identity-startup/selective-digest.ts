import { jsonDigest } from '../json-digest.ts';

/** Returns the digest that identifies confirmed plans and names reminder files. Key order counts. */
export function selectiveDigest(value: unknown): string {
  return jsonDigest(value);
}
