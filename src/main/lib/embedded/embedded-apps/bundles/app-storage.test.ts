import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import type { Secrets } from '#platform/shell/api.ts';
import { followTestIdentity, testIdentityScope } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createEmbeddedAppSecrets, createIdentityBridgeStorage } from './app-storage.ts';

let scope = testIdentityScope('ann');
followTestIdentity(() => scope);

const secrets: Secrets = {
  strength: 'file',
  encrypt: (text) => Buffer.from(text).reverse(),
  decrypt: (bytes) => Buffer.from(bytes).reverse().toString(),
  retryKeyring() {},
};

test('keeps the values of each identity apart', () => {
  const directory = temporaryDirectory();
  const open = (app: string) => createIdentityBridgeStorage(app, () => directory);
  const storage = open('plums');
  expect(storage.get('count')).toBeNull();
  storage.set('count', { of: 3 });
  storage.set('__proto__', 'odd');
  storage.set('gone', undefined);
  const other = open('plums');
  expect(['count', '__proto__', 'gone'].map(other.get)).toEqual([{ of: 3 }, 'odd', null]);
  expect(open('pears').get('count')).toBeNull();

  scope = testIdentityScope('bob');
  expect(() => storage.get('count')).toThrow('IDENTITY_SCOPE_STALE');
  const own = open('plums');
  expect(own.get('count')).toBeNull();
  own.set('count', 1);
  own.clear();

  scope = testIdentityScope('ann');
  expect(storage.get('count')).toEqual({ of: 3 });
  storage.remove('count');
  expect(other.get('count')).toBeNull();
  storage.set('small', '');
  for (const _time of [1, 2]) storage.set('large', 'x'.repeat(2 ** 21));
  expect(() => storage.set('larger', 'ü'.repeat(2 ** 19))).toThrow('APP_STORAGE_FULL');
  expect(Object.keys(other.entries()).toSorted()).toEqual(['__proto__', 'large', 'small']);
});

test('stores secrets encrypted, each for its own key', () => {
  const directory = temporaryDirectory();
  const store = createEmbeddedAppSecrets(
    'plums',
    () => secrets,
    () => directory,
  );
  store.set('token', 'plum-secret');
  store.set('other', 'x');
  expect(store.get('token')).toBe('plum-secret');
  const folder = path.join(directory, 'secrets');
  const file = path.join(folder, readdirSync(folder)[0]!);
  const text = readFileSync(file, 'utf8');
  expect(text).not.toContain('plum-secret');

  const { accounts } = JSON.parse(text) as { accounts: Record<string, Record<string, unknown>> };
  const [[bucket, values]] = Object.entries(accounts) as [[string, Record<string, unknown>]];
  const changed = { ...values, other: values.token, number: 5 };
  writeFileSync(file, JSON.stringify({ accounts: { [bucket]: changed } }));
  expect(['token', 'other', 'number'].map(store.get)).toEqual(['plum-secret', null, null]);
  expect(store.entries()).toEqual({ token: 'plum-secret' });

  // What may still be recovered is not overwritten.
  writeFileSync(file, '{"accounts"');
  expect(() => store.set('token', 'new')).toThrow('damaged');
  expect(readFileSync(file, 'utf8')).toBe('{"accounts"');
});
