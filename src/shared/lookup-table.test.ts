import { expect, test } from 'vitest';
import { lookupTable } from './lookup-table.ts';

test('a table has only its own entries', () => {
  const table = lookupTable({ docx: 1 });
  expect(['docx', 'constructor', 'tostring', '__proto__'].map((name) => table[name])).toEqual([
    1,
    undefined,
    undefined,
    undefined,
  ]);
});
