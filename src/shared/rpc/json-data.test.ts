import { expect, it } from 'vitest';
import { isJsonData } from './json-data.ts';

const shared = {};

it('accepts plain data', () => {
  expect(isJsonData({ a: [0, 'b', null, { c: true }], d: Object.create(null) })).toBe(true);
});

it.each([
  ['negative zero', -0],
  ['NaN', Number.NaN],
  ['undefined', undefined],
  ['an array with a hole', Object.assign([], { 1: 1 })],
  ['an array with a named property', Object.assign([1], { name: 1 })],
  ['a getter', Object.defineProperty({}, 'a', { get: () => 1, enumerable: true })],
  ['a hidden property', Object.defineProperty({}, 'a', { value: 1 })],
  ['a class instance', new Date()],
  ['the same object twice', { a: shared, b: shared }],
])('rejects %s', (_what, value) => {
  expect(isJsonData({ nested: [value] })).toBe(false);
});
