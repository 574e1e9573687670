import { expect, it } from 'vitest';
import { keepBuiltIns } from './keep-built-ins.ts';

it('keeps the built-in functions that the PDF reader replaces', async () => {
  const builtIns = () => [JSON.parse, JSON.stringify, Array.prototype.push];
  const before = builtIns();
  const { getDocument } = await keepBuiltIns(() => import('pdfjs-dist/legacy/build/pdf.mjs'));
  expect(getDocument).toBeTypeOf('function');
  expect(builtIns()).toEqual(before);
});
