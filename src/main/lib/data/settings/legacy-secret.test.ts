import { expect, it } from 'vitest';
import { decodeLegacyBase64Secret } from './legacy-secret.ts';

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
