import { expect, it } from 'vitest';
import { parseTable } from './parse-table.ts';

it.each([
  [
    'quotes',
    'a,"b, ""c""\nd"\r\n1,\r\n\r\n',
    [
      ['a', 'b, "c"\nd'],
      ['1', ''],
    ],
  ],
  [
    'decimal commas',
    'a;b\n1,5;2,5',
    [
      ['a', 'b'],
      ['1,5', '2,5'],
    ],
  ],
  [
    'a stray semicolon',
    'a,b\nx;y,2',
    [
      ['a', 'b'],
      ['x;y', '2'],
    ],
  ],
  ['a cell that would crash the window', `a,${'א b '.repeat(50_000)}`, [['a', 'א b '.repeat(250)]]],
  ['a named separator', 'sep=|\na|b,c', [['a', 'b,c']]],
  [
    'an unclosed quote',
    'a\t"b\n1\t2',
    [
      ['a', '"b'],
      ['1', '2'],
    ],
  ],
])('parses a table with %s', (_name, text, rows) => {
  expect(parseTable(text)).toEqual(rows);
});
