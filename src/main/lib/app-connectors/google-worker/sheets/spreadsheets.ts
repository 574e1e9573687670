import type { sheets_v4 as Sheets } from '@googleapis/sheets';
import { type GoogleApi, toReply, withQuery } from '../google-api.ts';
import { continueChange } from '../../worker-kit/unfinished-change.ts';
import { buildEditorUrl, failureOf, resolveFileId } from '../drive/file-types.ts';

export interface SpreadsheetTarget {
  spreadsheet_id?: string;
  spreadsheet_url?: string;
}

type Row = (string | number | boolean | null)[];

const defaultCellFields =
  'sheets(properties(sheetId,title),data(startRow,startColumn,rowData(values(formattedValue,userEnteredValue,note,hyperlink))))';

/** An agent cannot read much more at once. */
const maxCells = 5000;

export async function getSpreadsheetMetadata(
  google: GoogleApi,
  input: SpreadsheetTarget & {
    charts_only?: boolean;
    include_conditional_format_rules?: boolean;
  },
): Promise<string> {
  const label = 'drive.get_spreadsheet_metadata';
  const id = resolveFileId({ ...input }, 'spreadsheet', label);
  const fields = [
    'spreadsheetId',
    'properties(title,locale,timeZone)',
    input.charts_only
      ? 'sheets(properties(sheetId,title,index),charts)'
      : 'sheets(properties(sheetId,title,index,sheetType,gridProperties(rowCount,columnCount)))',
    ...(input.include_conditional_format_rules ? ['sheets.conditionalFormats'] : []),
  ];
  const url = withQuery(spreadsheetUrl(google, id), { fields: fields.join(',') });
  const found = await google.json<Sheets.Schema$Spreadsheet>(url, failureOf(label));
  const { spreadsheetId = id, properties, sheets = [] } = found;
  const { title, locale, timeZone } = properties ?? {};
  const editor = buildEditorUrl('spreadsheet', spreadsheetId ?? id);
  return toReply({ spreadsheetId, title, locale, timeZone, sheets, url: editor });
}

export async function getSpreadsheetCells(
  google: GoogleApi,
  input: SpreadsheetTarget & { ranges: string[]; cell_fields?: string },
): Promise<string> {
  const label = 'drive.get_spreadsheet_cells';
  const { ranges, cell_fields: fields = defaultCellFields } = input;
  if (!Array.isArray(ranges) || ranges.length === 0) {
    throw new Error(`${label}: ranges must be a non-empty list of ranges`);
  }
  const id = resolveFileId({ ...input }, 'spreadsheet', label);
  const url = withQuery(spreadsheetUrl(google, id), { ranges, fields, includeGridData: true });
  const found = await google.json<Sheets.Schema$Spreadsheet>(url, failureOf(label));
  return toReply({ spreadsheetId: found.spreadsheetId ?? id, ranges, sheets: found.sheets });
}

/** Returns the values as they are displayed, row by row. */
export async function readSpreadsheet(
  google: GoogleApi,
  input: SpreadsheetTarget & { range: string },
): Promise<string> {
  const label = 'sheets.read';
  const url = rangeUrl(google, input, label);
  const { range, values = [] } = await google.json<Sheets.Schema$ValueRange>(url, failureOf(label));
  const rows = limitCells((values ?? []) as Row[]);
  const isCut = rows.length < (values?.length ?? 0);
  return toReply({
    range,
    total_rows: values?.length ?? 0,
    rows: rows.map((row) => row.map(String).join('\t')),
    note: isCut ? `Only the first ${rows.length} rows. Read the others by their range.` : undefined,
  });
}

export async function writeSpreadsheet(
  google: GoogleApi,
  input: SpreadsheetTarget & { range: string; values: Row[] },
): Promise<string> {
  const label = 'sheets.write';
  const url = withQuery(rangeUrl(google, input, label), { valueInputOption: 'USER_ENTERED' });
  const { updatedRange, updatedCells } = await google.json<Sheets.Schema$UpdateValuesResponse>(
    url,
    failureOf(label),
    { method: 'PUT', json: { values: input.values }, operation: label },
  );
  await restoreCodes(google, input, label);
  return toReply({ status: 'written', range: updatedRange, cells: updatedCells });
}

/** Adds rows below the table that the range contains. */
export async function appendToSpreadsheet(
  google: GoogleApi,
  input: SpreadsheetTarget & { range: string; values: Row[] },
): Promise<string> {
  const label = 'sheets.append';
  const url = withQuery(`${rangeUrl(google, input, label)}:append`, {
    valueInputOption: 'USER_ENTERED',
    insertDataOption: 'INSERT_ROWS',
  });
  const { updates } = await google.json<Sheets.Schema$AppendValuesResponse>(url, failureOf(label), {
    method: 'POST',
    json: { values: input.values },
    operation: label,
  });
  const range = updates?.updatedRange;
  if (range) await restoreCodes(google, { ...input, range }, label);
  return toReply({ status: 'appended', range, rows: updates?.updatedRows });
}

/**
 * Google reads texts as if they were typed, and so turns "01234" into 1234 and rounds numbers of more than 15 digits.
 * Writes such codes once more as texts. Google skips the cells that are null. An apostrophe in front would do it in one
 * request, but would show in cells that are formatted as text.
 */
async function restoreCodes(
  google: GoogleApi,
  { values, ...target }: SpreadsheetTarget & { range: string; values: Row[] },
  label: string,
): Promise<void> {
  const isCode = (cell: Row[number]): boolean =>
    typeof cell === 'string' && /^(?:0\d+|\d{16,}|\+\d{10,})$/.test(cell);
  if (!values.some((row) => row.some(isCode))) return;
  const codes = values.map((row) => row.map((cell) => (isCode(cell) ? cell : null)));
  const url = withQuery(rangeUrl(google, target, label), { valueInputOption: 'RAW' });
  const request = { method: 'PUT', json: { values: codes }, operation: label };
  await continueChange(`${label} wrote the values, but codes such as "01234" became numbers`, () =>
    google.json(url, failureOf(label), request),
  );
}

export async function createSpreadsheet(
  google: GoogleApi,
  { title, values }: { title: string; values?: Row[] },
): Promise<string> {
  const label = 'sheets.create';
  const url = `${google.endpoints.sheets}/spreadsheets`;
  const request = { method: 'POST', json: { properties: { title } }, operation: label };
  const created = await google.json<Sheets.Schema$Spreadsheet>(url, failureOf(label), request);
  const id = created.spreadsheetId ?? '';
  const editor = buildEditorUrl('spreadsheet', id);
  if (values?.length) {
    await continueChange(`${editor} was created, still without its values`, () =>
      writeSpreadsheet(google, { spreadsheet_id: id, range: 'A1', values }),
    );
  }
  return toReply({ spreadsheetId: id, title, url: editor });
}

export async function addSheet(
  google: GoogleApi,
  input: SpreadsheetTarget & { title: string },
): Promise<string> {
  const { title } = input;
  const [reply] = await changeSpreadsheet(google, input, 'sheets.add_sheet', [
    { addSheet: { properties: { title } } },
  ]);
  return toReply({ status: 'added', sheetId: reply?.addSheet?.properties?.sheetId, title });
}

/** Copies a sheet within its spreadsheet. */
export async function duplicateSheet(
  google: GoogleApi,
  input: SpreadsheetTarget & { sheet_id: number; title?: string },
): Promise<string> {
  const { sheet_id: sourceSheetId, title: newSheetName } = input;
  const [reply] = await changeSpreadsheet(google, input, 'drive.duplicate_sheet', [
    { duplicateSheet: { sourceSheetId, newSheetName } },
  ]);
  const { sheetId, title } = reply?.duplicateSheet?.properties ?? {};
  return toReply({ status: 'duplicated', sheetId, title });
}

async function changeSpreadsheet(
  google: GoogleApi,
  input: SpreadsheetTarget,
  label: string,
  requests: Sheets.Schema$Request[],
): Promise<Sheets.Schema$Response[]> {
  const id = resolveFileId({ ...input }, 'spreadsheet', label);
  const url = `${spreadsheetUrl(google, id)}:batchUpdate`;
  const { replies = [] } = await google.json<Sheets.Schema$BatchUpdateSpreadsheetResponse>(
    url,
    failureOf(label),
    { method: 'POST', json: { requests }, operation: label },
  );
  return replies ?? [];
}

function spreadsheetUrl(google: GoogleApi, id: string): string {
  return `${google.endpoints.sheets}/spreadsheets/${encodeURIComponent(id)}`;
}

function rangeUrl(
  google: GoogleApi,
  input: SpreadsheetTarget & { range: string },
  label: string,
): string {
  const id = resolveFileId({ ...input }, 'spreadsheet', label);
  return `${spreadsheetUrl(google, id)}/values/${encodeURIComponent(input.range)}`;
}

function limitCells(rows: Row[]): Row[] {
  let cells = 0;
  const end = rows.findIndex((row) => (cells += row.length) > maxCells);
  return end === -1 ? rows : rows.slice(0, Math.max(end, 1));
}
