import { expect, it } from 'vitest';
import { parseJson } from './json.ts';

it('parses no data that is nested so deeply that walking it would exhaust the stack', () => {
  const nest = (depth: number, value: string) =>
    '{"a":['.repeat(depth / 2) + value + ']}'.repeat(depth / 2);
  const brackets = JSON.stringify(String.raw`"\[{`.repeat(1000));
  expect(JSON.stringify(parseJson(nest(500, brackets)))).toBe(nest(500, brackets));
  expect(parseJson(nest(502, '1'))).toBeUndefined();
});
