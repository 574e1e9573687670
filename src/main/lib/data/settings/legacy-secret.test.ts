import { expect, it } from 'vitest';
import * as z from 'zod';
import type { Secrets } from '#platform/shell/api.ts';
import { openTestDatabase } from '#test/database.ts';
import { defineSetting } from './define-setting.ts';
import { decodeLegacyBase64Secret, readSecretSetting } from './legacy-secret.ts';
import { getSetting, setSetting } from './settings.ts';

it.each([
  [' c2VjcmV0MQ== ', 'secret1'],
  ['c2VjcmV0MQ', 'secret1'],
  ['enc:c2VjcmV0', undefined],
  ['c2VjcmV0MR==', undefined],
  [btoa('a\0b'), undefined],
  ['', undefined],
  [7, undefined],
])('decodes %j to %j', (value, expected) => {
  expect(decodeLegacyBase64Secret(value)).toBe(expected);
});

it('replaces a legacy secret with its encrypted form when it is read', () => {
  openTestDatabase();
  const secrets: Secrets = {
    strength: 'file',
    encrypt: (text) => Buffer.from(text).toReversed(),
    decrypt: (bytes) => Buffer.from(bytes.toReversed()).toString(),
    retryKeyring() {},
  };
  const schema = z.string().optional();
  const setting = defineSetting({ key: 'botKey', schema, default: undefined, scope: 'device' });
  setSetting(setting, btoa('abc'));
  expect(readSecretSetting(setting, secrets)).toBe('abc');
  expect(getSetting(setting)).toBe(`enc:${btoa('cba')}`);
  expect(readSecretSetting(setting, secrets)).toBe('abc');
});
