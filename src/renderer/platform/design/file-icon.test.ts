import { File } from 'lucide-react';
import { expect, it } from 'vitest';
import { iconOfFile } from './file-icon.tsx';

it('draws a file whose type is a word that each object has', () => {
  expect(iconOfFile('sales.constructor')).toBe(File);
  expect(iconOfFile('sales.xlsx')).not.toBe(File);
});
