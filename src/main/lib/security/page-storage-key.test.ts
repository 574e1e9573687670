import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { SecretBox } from '#platform/shell/native/secret-box.ts';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { loadPageStorageKey } from './page-storage-key.ts';

test('the key of earlier drafts survives a start with a locked keyring', () => {
  const directory = temporaryDirectory();
  const file = path.join(directory, 'page-storage.key');
  const password = Buffer.alloc(32, 1).toString('base64');
  const open = (isLocked: boolean) =>
    new SecretBox({
      openKeyring: () => {
        if (isLocked) throw new Error('locked');
        return { getPassword: () => password, setPassword: () => {} };
      },
      keyFile: path.join(directory, 'secrets.key'),
      log: silentLogger,
    });
  expect(loadPageStorageKey(file, open(false))).toHaveLength(44);
  writeFileSync(file, open(false).encrypt('the key'));
  expect(() => loadPageStorageKey(file, open(true))).toThrow('SECRET_KEY_UNAVAILABLE');
  expect(loadPageStorageKey(file, open(false))).toBe('the key');
});
