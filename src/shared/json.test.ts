import { expect, it } from 'vitest';
import { closeBrackets, parseJson, pruneJson, repairJson } from './json.ts';

it('parses no data that is nested so deeply that walking it would exhaust the stack', () => {
  const nest = (depth: number, value: string) =>
    '{"a":['.repeat(depth / 2) + value + ']}'.repeat(depth / 2);
  const brackets = JSON.stringify(String.raw`"\[{`.repeat(1000));
  expect(JSON.stringify(parseJson(nest(500, brackets)))).toBe(nest(500, brackets));
  expect(parseJson(nest(502, '1'))).toBeUndefined();
  expect(pruneJson(nest(500, '[2],3,{"b":[4]}'))).toBe(nest(500, 'null,3,null'));
});

it('mends JSON that ends within a text, however many quotes the text has', () => {
  const text = `{"a":["${String.raw`\"},]`.repeat(100_000)}`;
  expect(repairJson(`[1,],${text}`)).toBe(`[1],${text}]}`);
  expect(closeBrackets(text)).toBe(`${text}]}`);
});
