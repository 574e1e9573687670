import { expect, test } from 'vitest';
import { previewDocument } from './document-preview.ts';

test('a new document is shown with its text and its page header', () => {
  const preview = previewDocument(['--header', 'Acme', '--landscape'], '# Report\n\nFine.\n');
  expect(preview).toEqual({ before: '', after: 'Header: Acme\nLandscape\n# Report\n\nFine.' });
});

test('a new workbook is shown as rows', () => {
  const sheet = {
    name: 'Budget',
    rows: [
      ['Item', 'Sum'],
      ['Rent', 1200, null],
    ],
  };
  expect(previewDocument([], JSON.stringify({ sheets: [sheet] })).after).toBe(
    'Sheets:\nName: Budget\nRows:\nItem | Sum\nRent | 1200 | ',
  );
});

test('changes are shown as what was there and what will be', () => {
  const operations = [
    { op: 'replace', find: '30 days', with: '14 days', block: 12 },
    { op: 'insert', after: 20, markdown: '## Liability\n\nNew text.' },
    { op: 'deleteRows', sheet: 'Budget', row: 3 },
    { op: 'insertRows', sheet: 'Budget', row: 5 },
  ];
  expect(previewDocument(['--to', 'b.docx'], JSON.stringify(operations))).toEqual({
    before: 'Replace: block 12\n30 days\n\nInsert: after 20\n\nDelete rows: sheet Budget, row 3',
    after:
      'Replace: block 12\n14 days\n\nInsert: after 20\n## Liability\n\nNew text.\n\nInsert rows: sheet Budget, row 5',
  });
});
