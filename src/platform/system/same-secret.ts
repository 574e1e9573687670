import { createHash, timingSafeEqual } from 'node:crypto';

/** Compares in a time that tells nothing about the secret. */
export function isSameSecret(expected: string, given: string): boolean {
  const digest = (text: string): Buffer => createHash('sha256').update(text).digest();
  return timingSafeEqual(digest(expected), digest(given));
}
