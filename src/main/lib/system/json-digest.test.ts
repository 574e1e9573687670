import { expect, it } from 'vitest';
import { canonicalJsonDigest, sha256Hex } from './digest.ts';
import { jsonChunks, jsonDigest } from './json-digest.ts';

const shared = { a: 1 };

it.each([
  ['a surrogate pair at a slice boundary', `${'x'.repeat(16_383)}😀\ud800"`],
  [
    'values without a JSON form',
    { a: undefined, b: [undefined, () => {}, Number.NaN], c: Symbol('c') },
  ],
  [
    'toJSON and boxed values',
    { date: new Date(0), key: { toJSON: String }, boxed: [Object(1), Object('a')] },
  ],
  ['the same object twice', [shared, shared]],
])('digests the standard JSON text of %s', (_what, value) => {
  expect(jsonDigest(value)).toBe(sha256Hex(JSON.stringify(value)));
});

it('depends on key order, which the canonical digest ignores', () => {
  expect(jsonDigest({ b: 1, a: 2 })).toBe(sha256Hex('{"b":1,"a":2}'));
  expect(canonicalJsonDigest({ b: 1, a: 2 })).toBe(sha256Hex('{"a":2,"b":1}'));
});

it('encodes a large value in small pieces and refuses what has no JSON form', () => {
  const lengths = Array.from(jsonChunks(['x'.repeat(100_000)]), (chunk) => chunk.length);
  expect(Math.max(...lengths)).toBeLessThanOrEqual(2 * 16_384);
  const cycle: unknown[] = [];
  cycle.push(cycle);
  expect(() => jsonDigest(cycle)).toThrow('Converting circular structure to JSON');
  expect(() => jsonDigest(undefined)).toThrow('JSON value is not serializable');
  expect(() => jsonDigest(1n)).toThrow(TypeError);
});
