import { expect, test } from 'vitest';
import { startTestWorker } from '../test/worker-client.ts';

const spreadsheet_id = 'spreadsheet-id';
const path = `/v4/spreadsheets/${spreadsheet_id}`;

test('asks for the parts of a spreadsheet that are wanted', async () => {
  const { google, call } = await startTestWorker();
  google.answer(`GET ${path}`, () => ({ body: { properties: { title: '预算' } } }));
  expect(await call('sheets_get_info', { spreadsheet_id })).toEqual({
    spreadsheetId: spreadsheet_id,
    title: '预算',
    sheets: [],
    url: `https://docs.google.com/spreadsheets/d/${spreadsheet_id}`,
  });
  const options = { charts_only: true, include_conditional_format_rules: true };
  await call('sheets_get_info', { spreadsheet_id, ...options });
  await call('sheets_read_cells', { spreadsheet_id, ranges: ['B1', 'A1', "'表 1'!C1"] });
  const [, info, cells] = google.received(`GET ${path}`).map(({ query }) => query);
  expect(info?.get('fields')).toBe(
    'spreadsheetId,properties(title,locale,timeZone),sheets(properties(sheetId,title,index),charts),sheets.conditionalFormats',
  );
  expect(cells?.getAll('ranges')).toEqual(['B1', 'A1', "'表 1'!C1"]);
  expect(cells?.get('includeGridData')).toBe('true');
});

test('reads and writes values', async () => {
  const { google, call } = await startTestWorker();
  const range = "'表 1'!A1:B9";
  const values = `${path}/values/${encodeURIComponent(range)}`;
  const rows = Array.from({ length: 3000 }, (_, index) => [index, '是']);
  google.answer(`GET ${values}`, () => ({ body: { range, values: rows } }));
  const read = await call('sheets_read', { spreadsheet_id, range });
  expect(read).toMatchObject({
    total_rows: 3000,
    note: expect.stringContaining('first 2500 rows'),
  });
  expect(read.rows.slice(0, 2)).toEqual(['0\t是', '1\t是']);

  google.answer(`PUT ${values}`, () => ({ body: { updatedCells: 2 } }));
  google.answer(`POST ${values}:append`, () => ({ body: { updates: { updatedRows: 1 } } }));
  const cells = { spreadsheet_id, range, values: [['合计', '=SUM(B1:B8)']] };
  expect(await call('sheets_write', cells)).toMatchObject({ cells: 2 });
  expect(await call('sheets_append', cells)).toMatchObject({ rows: 1 });
  const [written] = google.received(`PUT ${values}`);
  expect(written?.query.get('valueInputOption')).toBe('USER_ENTERED');
  expect(written?.body).toEqual({ values: [['合计', '=SUM(B1:B8)']] });
});

test('keeps codes that Google would read as numbers', async () => {
  const { google, call } = await startTestWorker();
  const toPath = (range: string) => `${path}/values/${encodeURIComponent(range)}`;
  google.answer(`PUT ${toPath('A1')}`, () => ({ body: { updatedCells: 4 } }));
  const values = [
    ['01234', 'Berlin', '0.5'],
    ['110101199003071234', '+4915112345678', 7],
  ];
  const cells = { spreadsheet_id, range: 'A1', values };
  await call('sheets_write', cells);
  const codes = [
    ['01234', null, null],
    ['110101199003071234', '+4915112345678', null],
  ];
  const [, second] = google.received(`PUT ${toPath('A1')}`);
  expect(second?.query.get('valueInputOption')).toBe('RAW');
  expect(second?.body).toEqual({ values: codes });

  const updates = { updatedRange: 'A8:C9', updatedRows: 2 };
  google.answer(`POST ${toPath('A1')}:append`, () => ({ body: { updates } }));
  google.answer(`PUT ${toPath('A8:C9')}`, () => ({ status: 400, body: { error: 'Protected' } }));
  await expect(call('sheets_append', cells)).rejects.toThrow('sheets.append wrote the values, but');
  expect(google.received(`PUT ${toPath('A8:C9')}`)[0]?.body).toEqual({ values: codes });
});

test('adds and copies sheets, and reports a refusal', async () => {
  const { google, call } = await startTestWorker();
  const properties = { sheetId: 7, title: '副本' };
  google.answer(`POST ${path}:batchUpdate`, () => ({
    body: { replies: [{ duplicateSheet: { properties } }] },
  }));
  const copy = { spreadsheet_id, sheet_id: 0, title: '副本' };
  expect(await call('sheets_duplicate_sheet', copy)).toMatchObject(properties);
  google.answer(`POST ${path}:batchUpdate`, () => ({ status: 400, body: { error: 'Exists' } }));
  await expect(call('sheets_add_sheet', { spreadsheet_id, title: '副本' })).rejects.toThrow(
    'sheets.add_sheet failed with status 400: {"error":"Exists"}',
  );
});
