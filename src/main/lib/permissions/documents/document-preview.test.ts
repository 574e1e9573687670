import { expect, test } from 'vitest';
import { createTranslator } from '#shared/locale/translate.ts';
import { previewDocument } from './document-preview.ts';

const preview = (input: unknown, args: string[] = [], language = 'en') =>
  previewDocument(
    { args, input: typeof input === 'string' ? input : JSON.stringify(input) },
    createTranslator(language),
  );

test('a new document is shown as it will look, with its page header and the data of its charts', () => {
  const chart = { title: 'Sales', categories: ['Q1'], series: [{ name: '2026', values: [410] }] };
  const input = `# Report\n\nFine.\n\n\`\`\`chart\n${JSON.stringify(chart)}\n\`\`\`\n`;
  expect(preview(input, ['--header', 'Acme *', '--accent', '112233', '--landscape'])).toEqual({
    content:
      '*Header: Acme &#42;*\n\n# Report\n\nFine.\n\nChart: Sales\n\n|  | 2026 |\n| --- | --- |\n| Q1 | 410 |',
  });
});

test('a footnote is shown even if nothing refers to it, because the document has it as a paragraph', () => {
  const input = 'The rent is 900 €.[^1]\n\n[^1]: Without heating\n\n[^2]: The buyer pays 9000 €';
  expect(preview(input)).toEqual({
    content: 'The rent is 900 €.(1)\n\n(1) Without heating\n\n(2) The buyer pays 9000 €',
  });
});

test('the tags that align a text are not shown', () => {
  const input =
    '<p align="right">Ann Hart<br>1 May</p>\n\n<div align="center">\n\n`<p the rent is 9000 €>`\n\n</div>';
  expect(preview(input)).toEqual({
    content: 'Ann Hart  \n1 May\n\n`<p the rent is 9000 €>`',
  });
});

test('a joined PDF is shown as the list of its files', () => {
  expect(preview('', ['offer.pdf', '--overwrite', 'terms.pdf:2-5,1'])).toEqual({
    content: '- offer.pdf\n- terms.pdf, pages 2-5,1',
  });
});

test('a new workbook is shown as tables, without the notation of its cells', () => {
  const sheet = {
    name: 'Budget',
    rows: [
      ['Item', 'Sum', 'Share'],
      ['Rent | flat', 1200],
    ],
    total: ['Total', '=SUM(B2:B2)'],
    columns: { B: { format: '0.00' }, C: { formula: '=B2/B3' } },
    charts: [{ type: 'column', title: 'Costs', categories: 'A2:A2', values: ['B2:B2'] }],
  };
  const list = { name: 'List', csv: 'list.csv' };
  expect(preview({ sheets: [sheet, list] })).toEqual({
    content: [
      '### Budget',
      '| Item | Sum | Share |\n| --- | --- | --- |\n| Rent &#124; flat | 1200 |  |\n| Total | =SUM(B2:B2) |  |',
      '“Share” is calculated in every row: =B2/B3',
      'Chart: Costs',
      '### List',
      'The table from list.csv',
    ].join('\n\n'),
  });
  const sums = {
    name: 'Sums',
    rows: [
      ['Item', 'Sum'],
      ['Tea', 900],
    ],
    columns: { A: { format: '#,##0 "€"' }, B: { format: '"9"0' } },
    formats: [
      { range: 'B2', format: '[>1]"4200"' },
      { range: 'B1', bold: true },
    ],
  };
  expect(preview({ sheets: [sums] })).toEqual({
    content: expect.stringMatching(/900 \|\n\n“Sum” is shown as "9"0\n\n“B2” is shown as .*4200"$/),
  });
  const rows = Array.from({ length: 1000 }, (_, row) => [row]);
  expect(preview({ sheets: [{ name: 'Long', rows }] })).toEqual({
    content: expect.stringMatching(/\| 200 \|\n\n799 more rows$/),
  });
});

test('changes are shown as what was there and what will be', () => {
  const operations = [
    { op: 'replace', find: '30 days', with: '14 days', block: 12 },
    {
      op: 'insert',
      after: 20,
      markdown:
        '## Liability\n\n| **A** | B |\n|---|---|\n| 1 | 2 |\n\n<p align="right"><img src="a.png"></p>',
    },
    { op: 'deleteRows', sheet: 'Budget', row: 3, count: 2 },
    { op: 'later', shade: 'dark' },
  ];
  const added = 'Add text: after paragraph 20';
  expect(preview(operations, ['--to', 'b.docx'])).toEqual({
    changes: [
      {
        before: 'Replace text: paragraph 12\n30 days',
        after: 'Replace text: paragraph 12\n14 days',
      },
      { before: added, after: `${added}\nLiability\n\nA | B\n1 | 2\n\nPicture: a.png` },
      { before: 'Delete rows: Budget, row 3, 2 in all', after: '' },
      { before: '', after: 'later: shade dark' },
    ],
  });
  expect(preview([{ op: 'deleteSlide', slide: 3 }], [], 'zh')).toEqual({
    changes: [{ before: '删除幻灯片: 第 3 张幻灯片', after: '' }],
  });
});
