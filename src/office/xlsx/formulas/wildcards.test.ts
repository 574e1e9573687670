import { expect, test } from 'vitest';
import { findPattern, matchesPattern, parsePattern } from './wildcards.ts';

test.for<[pattern: string, text: string, matches: boolean, position: number]>([
  ['bolt', 'Bolt', true, 0],
  ['b?lt', 'a bolt', false, 2],
  ['*o*t', 'Bolt', true, 0],
  ['b*b', 'b', false, -1],
  ['a*a', 'aba', true, 0],
  ['?', '', false, -1],
  ['*', '', true, 0],
  ['5~*3~?', '5*3?', true, 0],
  ['5~*3', '563', false, -1],
  ['a~b', 'a~b', true, 0],
])('%s in %s', ([pattern, text, matches, position]) => {
  expect(matchesPattern(parsePattern(pattern), text)).toBe(matches);
  expect(findPattern(parsePattern(pattern), text)).toBe(position);
});

test('a pattern with many asterisks is matched quickly', () => {
  // Trying every way to divide the text would take for ever.
  const pattern = parsePattern(`${'*a'.repeat(100)}*b`);
  expect(matchesPattern(pattern, 'a'.repeat(30_000))).toBe(false);
  expect(findPattern(pattern, 'a'.repeat(30_000))).toBe(-1);
});
