import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { PDFDocument, StandardFonts } from '@cantoo/pdf-lib';
import { expect, test } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { readPages } from './pdf-pages.ts';

test('the rows of a statement show in which column an amount stands', async () => {
  const pdf = await PDFDocument.create();
  const font = await pdf.embedFont(StandardFonts.Helvetica);
  const page = pdf.addPage([595, 842]);
  const rows = [
    ['Date', 'Text', 'Paid out', 'Paid in'],
    ['05/09', 'Charges', '12.50', ''],
    ['16/09', 'Sutton Print Works', '', '1,807.82'],
  ];
  for (const [row, cells] of rows.entries()) {
    for (const [column, text] of cells.entries()) {
      const x = [50, 100, 300, 400][column]!;
      if (text) page.drawText(text, { x, y: 760 - row * 18, size: 10, font });
    }
  }
  page.drawText('A line of text stays as it is.', { x: 80, y: 600, size: 10, font });
  const file = path.join(temporaryDirectory(), 'statement.pdf');
  writeFileSync(file, await pdf.save());

  const { text } = await readPages(file, { offset: 1, limit: 1, maxLength: 9999 });
  const [, head = '', charges = '', sale = '', line] = text.split('\n');
  expect(charges.indexOf('12.50')).toBe(head.indexOf('Paid out'));
  expect(sale.indexOf('1,807.82')).toBe(head.indexOf('Paid in'));
  expect(line).toBe('A line of text stays as it is.');
});
