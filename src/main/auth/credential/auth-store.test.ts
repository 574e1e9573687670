import { existsSync, linkSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { createTestAuthStore } from '#test/account.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { resolveAuthStoragePath } from './auth-store.ts';
import type { AuthData } from './credential.ts';
import { createIdentityEncryptionProvider } from './identity-safe-storage.ts';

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
  const encryption = createIdentityEncryptionProvider(secrets);
  const store = createTestAuthStore('', { file, encryption });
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

it('names the file of an environment that has no sign-in deployment', () => {
  expect(resolveAuthStoragePath('/data', 'test')).toBe('/data/auth.test.dat');
});

const business: AuthData = {
  ...signIn,
  loginMethod: 'browser',
  oauthClientId: 'nuvikwork-desktop-app',
  oauthRedirectUri: 'http://127.0.0.1:5000/oauth/callback',
  endpoints: {
    protocol: 'native-oauth-iam-business',
    authOrigin: serviceOrigins.account,
    apiOrigin: serviceOrigins.api,
  },
};

it.each<Partial<AuthData>>([
  { oauthRedirectUri: 'http://localhost:5000/oauth/callback' },
  { oauthRedirectUri: 'http://127.0.0.1:5000/oauth/callback?next=1' },
  { oauthClientId: 'other' },
  { endpoints: { ...business.endpoints, authOrigin: 'https://other.example' } },
  { schemaVersion: 3 },
])('refuses to store an IAM business credential with %j', async (change) => {
  const store = createTestAuthStore(temporaryDirectory());
  await store.save(business);
  await expect(store.save({ ...business, ...change })).rejects.toMatchObject({
    code: 'AUTH_STORAGE_FAILED',
  });
  expect(await store.load()).toEqual(business);
});

it('retries a locked file on Windows', async () => {
  const locks = ['EBUSY', 'EPERM'];
  const store = createTestAuthStore(temporaryDirectory(), {
    platform: 'win32',
    async writeFile(file, bytes) {
      if (locks.length > 0) throw Object.assign(new Error('Locked'), { code: locks.pop() });
      await writeFileAtomic(file, bytes);
    },
  });
  await store.save(signIn);
  expect(await store.load()).toEqual(signIn);
});

it('reads a plaintext credential only in shared mode, and never an IAM business one', async () => {
  const directory = temporaryDirectory();
  const load = (readsPlaintext: boolean, record: AuthData) => {
    writeFileSync(path.join(directory, 'auth.dat.json'), JSON.stringify(record));
    return createTestAuthStore(directory, { readsPlaintext }).load();
  };
  expect(await load(true, signIn)).toEqual(signIn);
  expect(await load(false, signIn)).toBeUndefined();
  expect(await load(true, business)).toBeUndefined();
});

it('names the identity of the stored credential, preferring the production one', async () => {
  const directory = temporaryDirectory();
  const production = createTestAuthStore(directory);
  const staging = createTestAuthStore(directory, {
    file: path.join(directory, 'auth.staging.dat'),
  });
  const read = () => staging.readUpgradeIdentityCandidate('https://other.example');
  expect(await read()).toEqual({ kind: 'signed_out' });
  await production.save(business);
  const identityKey = 'v2:["zevudazev-ud-prod","personal","ann",null]';
  expect(await read()).toEqual({ kind: 'authenticated', identityKey });
  linkSync(production.getPath(), path.join(directory, 'second-name'));
  expect(await read()).toEqual({ kind: 'invalid' });
  await production.clearUnreadableSession();
  expect(await read()).toEqual({ kind: 'signed_out' });
});
