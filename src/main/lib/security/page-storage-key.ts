import { randomBytes } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import type { Secrets } from '#platform/shell/api.ts';

/**
 * Returns the key, in base64, with which the pages of earlier versions encrypted drafts. Throws if it cannot be decrypted,
 * for example because the keyring is locked. The drafts then wait for the next start.
 */
export function loadPageStorageKey(file: string, secrets: Pick<Secrets, 'decrypt'>): string {
  // Without a stored key there are only unencrypted drafts, which the page reads with any key.
  if (!existsSync(file)) return randomBytes(32).toString('base64');
  return secrets.decrypt(readFileSync(file));
}
