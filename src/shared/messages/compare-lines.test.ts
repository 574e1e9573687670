import { expect, test } from 'vitest';
import { compareLines } from './compare-lines.ts';

test.each([
  ['Total', 'Total\nNet', [' Total', '+Net']],
  ['Total\nNet', 'Total', [' Total', '-Net']],
  ['Total\n', 'Sum', ['-Total', '+Sum']],
])('%j becomes %j', (before, after, lines) => {
  expect(compareLines(before, after)).toEqual(lines);
});
