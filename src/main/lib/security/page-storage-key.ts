import { randomBytes } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import type { Secrets } from '#platform/shell/api.ts';

/**
 * Returns the key, in base64, with which the pages of earlier versions encrypted drafts. A missing or unreadable key is
 * replaced, which costs only those drafts. It is synchronous, so windows that open together get the same key.
 */
export function loadPageStorageKey(
  file: string,
  secrets: Pick<Secrets, 'encrypt' | 'decrypt'>,
): string {
  try {
    return secrets.decrypt(readFileSync(file));
  } catch {
    const key = randomBytes(32).toString('base64');
    writeFileSync(file, secrets.encrypt(key), { mode: 0o600 });
    return key;
  }
}
