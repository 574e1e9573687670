import { format as formatNumber } from 'numfmt';
import { maxCharacters, printNumbered } from '../common/paging.ts';
import { describeChart } from '../ooxml/charts.ts';
import { attribute, child, descendants } from '../ooxml/xml.ts';
import { type Area, columnLetters, formatArea, maxRow, parseArea, sequence } from './address.ts';
import { readCsv } from './csv.ts';
import { listCharts } from './drawings.ts';
import type { Entry } from './entry.ts';
import { Calculator } from './formulas/calculator.ts';
import { removeFunctionPrefixes } from './formulas/tokens.ts';
import { serialToDate, toText } from './formulas/values.ts';
import type { Cell, Sheet } from './sheet.ts';
import { readString } from './stored-rows.ts';
import type { Workbook } from './workbook.ts';

const previewRows = 30;
const maxLooks = 8;

interface Selection {
  sheet?: string;
  rows?: string;
  showsFormulas: boolean;
  /** Returns all rows as JSON, for programs. */
  isJson?: boolean;
}

/** Returns rows of one sheet as CSV with their numbers, or the beginning of every sheet. */
export async function readWorkbook(
  workbook: Workbook,
  { sheet: name, rows, showsFormulas, isJson }: Selection,
): Promise<string> {
  // Some programs store formulas without their values.
  new Calculator(workbook).run();
  const isOverview = name === undefined && rows === undefined;
  const sheets = isOverview ? workbook.sheets : [workbook.getSheet(name)];
  if (isJson) {
    const tables = sheets.map((sheet) => [sheet.name, listValues(workbook, sheet, rows)]);
    return JSON.stringify(Object.fromEntries(tables));
  }
  const sections: string[] = [];
  for (const sheet of sheets) {
    const { top, bottom } = rows
      ? parseRows(rows)
      : { top: 1, bottom: isOverview ? previewRows : Infinity };
    const columns = sequence(1, sheet.lastContentColumn);
    const body = await printNumbered(
      sequence(top, Math.min(bottom, sheet.lastRow)),
      `sheet "${sheet.name}" --rows`,
      (row) => {
        if (!sheet.hasContent(row)) return '';
        const fields = columns.map((column) =>
          quote(describeCell(workbook, sheet.find(row, column), showsFormulas)),
        );
        return `${row},${fields.join(',')}`;
      },
      maxCharacters / sheets.length,
    );
    sections.push(
      `## ${sheet.name} (${formatArea(sheet.usedArea)}${workbook.isHidden(sheet) ? ', hidden' : ''})`,
      `row,${columns.map(columnLetters).join(',')}`,
      body,
      ...(isOverview && sheet.lastRow > previewRows
        ? [`(More follows. Continue with --sheet "${sheet.name}")`]
        : []),
      ...(rows ? [] : describeExtras(workbook, sheet)),
    );
  }
  const names = workbook
    .listNames()
    .filter((each) => isOverview && !attribute(each, 'name')?.startsWith('_xlnm'));
  return [
    ...sections,
    ...names.map((each) => `(name ${attribute(each, 'name')}) ${each.textContent}`),
  ].join('\n');
}

/** Returns the values of a sheet's rows. Dates and errors are texts, and empty cells null. */
function listValues(workbook: Workbook, sheet: Sheet, selection = '1-'): unknown[][] {
  const { top, bottom } = parseRows(selection);
  const columns = sequence(1, sheet.lastContentColumn);
  return sequence(top, Math.min(bottom, sheet.lastRow)).map((row) =>
    columns.map((column) => {
      const cell = sheet.find(row, column);
      if (!cell || cell.value === null) return null;
      const { value } = cell;
      const isTime = workbook.styles.isDate(cell) || workbook.styles.isDuration(cell);
      const isPlain = typeof value === 'boolean' || (typeof value === 'number' && !isTime);
      return isPlain ? value : describeCell(workbook, cell, false);
    }),
  );
}

/** Returns rows of a CSV file as `create` would import them, and what is odd about it. */
export async function readCsvRows(file: string, selected: Selection): Promise<string> {
  const { rows, notes } = await readCsv(file);
  const { rows: selection = selected.isJson ? '1-' : `1-${previewRows}` } = selected;
  const { top, bottom } = parseRows(selection);
  const unquote = (entry: Entry) => (typeof entry === 'string' ? entry.replace(/^'/, '') : entry);
  if (selected.isJson) {
    return JSON.stringify({ CSV: rows.slice(top - 1, bottom).map((row) => row.map(unquote)) });
  }
  const numbers = sequence(top, Math.min(bottom, rows.length));
  const body = await printNumbered(numbers, 'rows', (row) =>
    [row, ...rows[row - 1]!.map((entry) => quote(String(unquote(entry))))].join(','),
  );
  const size = `${rows.length} rows, the first of which is the header`;
  const letters = rows[0]!.map((_, column) => columnLetters(column + 1));
  return [...notes, size, `row,${letters.join(',')}`, body].join('\n');
}

function parseRows(rows: string): Area {
  return parseArea(rows.replace(/-$/, `-${maxRow}`).replace('-', ':'));
}

/** Returns a cell's value as the user sees it, or its formula. */
export function describeCell(
  workbook: Workbook,
  cell: Cell | undefined,
  showsFormulas: boolean,
): string {
  if (!cell) return '';
  const { value, formula = '' } = cell;
  if (value === undefined || (showsFormulas && formula))
    return `=${removeFunctionPrefixes(formula)}`;
  if (value instanceof Error) return value.message;
  if (typeof value !== 'number') return toText(value);
  if (workbook.styles.isDuration(cell)) return formatNumber('[h]:mm:ss', value, { throws: false });
  if (!workbook.styles.isDate(cell)) return toText(value);
  const [day, time] =
    serialToDate(value + workbook.dateOffset)
      .toJSON()
      ?.slice(0, 19)
      .split('T') ?? [];
  if (!day || !time) return toText(value);
  return value < 1 ? time : `${day} ${time}`.replace(' 00:00:00', '');
}

function describeExtras(workbook: Workbook, sheet: Sheet): string[] {
  const { archive } = workbook;
  const merged = descendants(child(sheet.root, 'mergeCells')).map((each) => attribute(each, 'ref'));
  const comments = archive
    .related(sheet.part, 'comments')
    .flatMap((part) => descendants(archive.xml(part), 'comment'));
  return [
    ...describeLooks(workbook, sheet),
    ...(merged.length > 0 ? [`(merged) ${merged.join(' ')}`] : []),
    ...comments.map((comment) => `(comment ${attribute(comment, 'ref')}) ${readString(comment)}`),
    ...listCharts(workbook, sheet).map((chart) => describeChart(chart).split('\n')[0]!),
  ];
}

/** Names the first cells of each look, which new cells can take over. */
function describeLooks({ styles }: Workbook, sheet: Sheet): string[] {
  const looks = new Map<string, Area>();
  const isSample = ({ row }: Cell) => row <= previewRows || row === sheet.lastRow;
  for (const cell of sheet.listCells().filter(isSample)) {
    const { row, column, value } = cell;
    const look = value === null ? '' : styles.describe(cell);
    const known = looks.get(look);
    if (known?.top === row && known.right === column - 1) known.right = column;
    if (look && !known && looks.size < maxLooks)
      looks.set(look, { top: row, left: column, bottom: row, right: column });
  }
  return [...looks].map(([look, area]) => `(look of ${formatArea(area)}) ${look}`);
}

function quote(field: string): string {
  return /[",\r\n]/.test(field) ? `"${field.replaceAll('"', '""')}"` : field;
}
