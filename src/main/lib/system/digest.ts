import { createHash } from 'node:crypto';
import { canonicalJson } from '#shared/json.ts';

export function sha256Hex(data: string | Uint8Array): string {
  return createHash('sha256').update(data).digest('hex');
}

/** Returns a digest that is equal for equal values, whatever the order of their keys. */
export function canonicalJsonDigest(value: unknown): string {
  return sha256Hex(canonicalJson(value));
}
