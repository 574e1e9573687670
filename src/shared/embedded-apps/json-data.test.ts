import { expect, test } from 'vitest';
import { canonicalBase64ByteLength } from './base64.ts';
import { measureJson, validateJson } from './json-data.ts';

test.each([
  ['text', 'plain "quoted" back\\slash \u0001 \b\t\n\f\r é 漢 😀'],
  ['a lone surrogate', '\ud83d'],
  ['surrogates in the wrong order', '\ude00\ud83d'],
  ['numbers', [0, -0, 1.5, 1e21, 1e-7, -12]],
  ['nested data', { a: [], b: {}, 'é"': [null, true, false, { c: [1, [2]] }], gone: undefined }],
])('measures %s as the bytes of its JSON text', (_name, value) => {
  expect(measureJson(value)).toBe(new TextEncoder().encode(JSON.stringify(value)).length);
});

test('gives no size to values that JSON cannot carry', () => {
  const cycle: unknown[] = [];
  cycle.push([cycle]);
  const values = [undefined, () => 1, 1n, NaN, Infinity, new Date(), new Map(), [undefined], cycle];
  for (const value of values) {
    expect(measureJson({ value: [value] })).toBeUndefined();
    expect(validateJson([value])).toMatchObject({ valid: false, path: '' });
  }
});

test('refuses data that is nested too deeply for a recursive reader', () => {
  const nest = (depth: number): unknown => JSON.parse('['.repeat(depth) + ']'.repeat(depth));
  expect(measureJson(nest(100))).toBe(200);
  expect(validateJson(nest(3000))).toMatchObject({ valid: false });
});

test('stops measuring at the limit, although shared references expand without bound', () => {
  let value: unknown = 'x';
  for (let depth = 0; depth < 100; depth += 1) value = [value, value];
  expect(measureJson(value, 1000)).toBeGreaterThan(1000);
});

test.each([
  ['QQ==', 1],
  ['QUI=', 2],
  ['QUJD', 3],
  ['QR==', undefined],
  ['QUJ=', undefined],
  ['QUJ', undefined],
  ['Q===', undefined],
  ['QU D', undefined],
  ['', undefined],
])('reads %j as canonical base64 of %s bytes', (text, bytes) => {
  expect(canonicalBase64ByteLength(text)).toBe(bytes);
});
