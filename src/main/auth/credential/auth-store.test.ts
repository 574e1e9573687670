import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { AuthStore, resolveAuthStoragePath } from './auth-store.ts';
import type { AuthData } from './credential.ts';

const signIn: AuthData = {
  schemaVersion: 2,
  token: 'secret',
  expiresAt: '2030-01-01T00:00:00Z',
  refreshToken: 'also secret',
  refreshStrategy: 'oauth',
  oauthClientId: 'client',
  endpoints: { protocol: 'native-oauth', authOrigin: 'https://a', apiOrigin: 'https://b' },
  authRealm: 'standard',
  user: {
    id: 'ann',
    name: 'Ann',
    isBiz: false,
    orgId: null,
    orgName: null,
    orgType: null,
    teamId: null,
  },
  identityVersion: 0,
  loginTimestamp: 1,
  verifiedAt: 1,
  access: 'allowed',
};

it('keeps the old sign-in when the new one cannot be encrypted, and none in the clear', async () => {
  const file = resolveAuthStoragePath(temporaryDirectory(), 'production');
  let isLocked = false;
  const turn = (bytes: Uint8Array): Buffer => {
    if (isLocked) throw new Error('The keyring is locked');
    return Buffer.from(bytes.map((byte) => 255 - byte));
  };
  const secrets = () => ({
    encrypt: (text: string) => turn(Buffer.from(text)),
    decrypt: (bytes: Uint8Array) => turn(bytes).toString(),
  });
  const store = new AuthStore({ file, secrets, log: silentLogger });
  writeFileSync(`${file}.json`, 'readable, from an early release');
  await store.save(signIn);
  expect(existsSync(`${file}.json`)).toBe(false);
  const stored = readFileSync(file);

  isLocked = true;
  await expect(store.save({ ...signIn, token: 'next' })).rejects.toMatchObject({
    code: 'IDENTITY_CREDENTIAL_ENCRYPTION_UNAVAILABLE',
  });
  expect(await store.load()).toBeUndefined();
  expect(readFileSync(file)).toEqual(stored);
  isLocked = false;
  expect(await store.load()).toEqual(signIn);
});

it.each([
  ['production', 'auth.dat'],
  ['test', 'auth.test.dat'],
  ['dev', 'auth.dev-localhost-8443.dat'],
] as const)('keeps the sign-in to %s in %s', (environment, name) => {
  const origin = 'https://localhost:8443';
  expect(resolveAuthStoragePath('/data', environment, origin)).toBe(`/data/${name}`);
});
