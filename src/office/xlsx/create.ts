import ExcelJS from 'exceljs';
import { format as formatNumber } from 'numfmt';
import * as z from 'zod';
import type { Output } from '../common/command-line.ts';
import { colors, estimateWidth, fonts } from '../common/theme.ts';
import { OfficePackage } from '../ooxml/office-package.ts';
import { attribute, stripControls } from '../ooxml/xml.ts';
import { cellAddress, columnLetters, columnNumber, parseArea, quoteSheetName } from './address.ts';
import { readCsv } from './csv.ts';
import { chartFields, pictureFields } from './drawings.ts';
import { editWorkbook, type Operation, setWidth } from './edit.ts';
import {
  describeSheetName,
  type Entry,
  entrySchema,
  interpret,
  readAmount,
  sheetNameSchema,
  toSheetName,
} from './entry.ts';
import type { Cell, Sheet } from './sheet.ts';
import { formatFields } from './styles.ts';
import { Workbook } from './workbook.ts';

const columnSchema = z.strictObject({
  /** Names a column that a CSV file does not have, or renames one. */
  header: z.string().optional(),
  format: z.string().optional(),
  width: z.number().positive().optional(),
  /** Written for the first row below the header, and filled down. */
  formula: z.string().startsWith('=').optional(),
  choices: z.array(z.string().regex(/^[^,"]+$/)).optional(),
});

const sheetSchema = z
  .strictObject({
    name: sheetNameSchema,
    /** The first row is the header. */
    rows: z.array(z.array(entrySchema)).min(1).optional(),
    csv: z.string().optional(),
    total: z.array(entrySchema).optional(),
    columns: z.record(z.string().regex(/^[A-Z]{1,3}$/), columnSchema).default({}),
    formats: z.array(z.strictObject({ range: z.string(), ...formatFields })).default([]),
    charts: z.array(z.strictObject(chartFields)).default([]),
    pictures: z.array(z.strictObject(pictureFields)).default([]),
  })
  .refine(({ rows, csv }) => !rows !== !csv, 'A sheet needs either "rows" or "csv".');

export const workbookSchema = z.strictObject({ sheets: z.array(sheetSchema).min(1) });

type SheetPlan = z.infer<typeof sheetSchema>;
type ColumnPlan = z.infer<typeof columnSchema>;

const columnLimits = [50, 40, 32, 26] as const;
/** What a page across shows in a legible size, in characters. */
const pageWidth = 180;
const filterFromRows = 15;
const lineHeight = 15;
const argb = (color: string) => ({ argb: `FF${color}` });
const solid = (color: string): ExcelJS.Fill => ({
  type: 'pattern',
  pattern: 'solid',
  fgColor: argb(color),
});

/** Lays out the values with the library, and then adds formulas and drawings as an edit does. */
export async function createWorkbook(plans: SheetPlan[], accent: string): Promise<Output> {
  const draft = new ExcelJS.Workbook();
  const operations: Operation[][] = [];
  const ownNotes: string[] = [];
  for (const plan of plans) {
    const { rows, notes } = plan.rows ? { rows: plan.rows, notes: [] } : await readCsv(plan.csv!);
    ownNotes.push(...describeSheetName(plan.name), ...notes);
    for (const [letters, { header }] of Object.entries(plan.columns)) {
      if (header !== undefined) rows[0]![columnNumber(letters) - 1] = header;
    }
    const sheet = toSheetName(plan.name);
    const formulas = writeSheet(draft.addWorksheet(sheet), plan, rows, accent);
    operations.push(
      formulas,
      plan.formats.map((format) => ({ op: 'format', sheet, ...format })),
      plan.charts.map((chart) => ({ op: 'chart', sheet, ...chart })),
      plan.pictures.map((picture) => ({ op: 'picture', sheet, ...picture })),
    );
  }
  const archive = new OfficePackage(Buffer.from(await draft.xlsx.writeBuffer()));
  const workbook = new Workbook(archive);
  // These are the rows that each page repeats. The library does not double the quote in "Ann's costs".
  for (const name of workbook.listNames()) {
    const sheet = workbook.sheets[Number(attribute(name, 'localSheetId'))]!;
    name.textContent = `${quoteSheetName(sheet.name)}!$1:$1`;
  }
  const finish = () => {
    for (const [index, plan] of plans.entries()) {
      makeRoomForResults(workbook.sheets[index]!, plan);
      alignTextResults(workbook, workbook.sheets[index]!, plan);
    }
  };
  const { content, notes = [] } = await editWorkbook(workbook, operations.flat(), {
    accent,
    finish,
  });
  return { content, notes: [...ownNotes, ...notes] };
}

/** Widens the columns in which formulas give texts, which are known only after the calculation. */
function makeRoomForResults(sheet: Sheet, { columns }: SheetPlan): void {
  const needed = new Map<number, number>();
  for (const { column, formula, value } of sheet.listCells()) {
    if (!formula || typeof value !== 'string' || columns[columnLetters(column)]?.width) continue;
    const width = Math.min(measure(value), columnLimits[0]);
    needed.set(column, Math.max(width, needed.get(column) ?? 0));
  }
  for (const [column, width] of needed) {
    const current = Number(attribute(sheet.findColumn(column), 'width'));
    if (width > current) setWidth(sheet, columnLetters(column), width);
  }
}

/** Aligns the columns in which formulas give only texts as those with written texts. */
function alignTextResults({ styles }: Workbook, sheet: Sheet, { formats }: SheetPlan): void {
  const cells: Cell[][] = [];
  for (const cell of sheet.listCells()) (cells[cell.column] ??= []).push(cell);
  const isChosen = (column: number) =>
    formats.some(({ range, align }) => {
      const { left, right } = parseArea(range);
      return align && left <= column && column <= right;
    });
  for (const [column, [header, ...others] = []] of cells.entries()) {
    const results = others.filter(({ formula, value }) => formula && value !== '');
    const isText = results.length > 0 && results.every(({ value }) => typeof value === 'string');
    if (!isText || isChosen(column)) continue;
    for (const cell of [header!, ...others]) styles.apply(cell, { align: 'left', indent: 1 });
  }
}

/** Returns the width that a text needs in a cell, in characters. */
function measure(text: string): number {
  // Digits are narrower than many letters, and the indent can take three characters.
  return Math.ceil(estimateWidth(text) * 1.1) + 4;
}

/** Returns the place of a sentence that stands alone in its row, from where it runs over the empty cells, or -1. */
function findNote(row: Entry[]): number {
  const [place = -1, ...others] = row.flatMap((entry, index) =>
    (entry ?? '') === '' ? [] : index,
  );
  const text = String(row[place]);
  return others.length === 0 && !/^['=]/.test(text) && estimateWidth(text) > columnLimits[0]
    ? place
    : -1;
}

/** Returns how wide a column may become. The more long texts a table has, the earlier they are wrapped. */
function findWidestColumn(table: Entry[][], width: number, columns: SheetPlan['columns']): number {
  const widths = Array.from({ length: width }, (_, index) => {
    const texts = table.map((row) => String(row[index] ?? '')).filter((text) => text[0] !== '=');
    const needed = texts.reduce((most, text) => Math.max(most, measure(text)), 0);
    return columns[columnLetters(index + 1)]?.width ?? needed;
  });
  const fits = (widest: number) =>
    widths.reduce((sum, needed) => sum + Math.min(needed, widest), 0) <= pageWidth;
  return columnLimits.find(fits) ?? columnLimits.at(-1)!;
}

/** Writes values and formats, and returns the operations that enter the formulas. */
function writeSheet(
  sheet: ExcelJS.Worksheet,
  plan: SheetPlan,
  rows: Entry[][],
  accent: string,
): Operation[] {
  const table = plan.total ? [...rows, plan.total] : rows;
  // A column can consist of its formula alone, such as one beside the data of a CSV file.
  const calculated = Object.entries(plan.columns).filter(([, { formula }]) => formula);
  const width = Math.max(
    table.reduce((most, row) => Math.max(most, row.length), 1),
    ...calculated.map(([letters]) => columnNumber(letters)),
  );
  const hasFilter = rows.length > filterFromRows;
  const notes = table.map((row) => (width > 1 ? findNote(row) : -1));
  const cells = table.map((row, index) => (notes[index] === -1 ? row : []));
  const widest = findWidestColumn(cells, width, plan.columns);
  const operations = Array.from({ length: width }, (_, index) => {
    const column = sheet.getColumn(index + 1);
    const entries = cells.map((row) => row[index] ?? null);
    const settings = { widest, hasFilter, ...plan.columns[column.letter] };
    return writeColumn(sheet, column, entries, settings, rows.length);
  });
  for (const [index, column] of notes.entries()) {
    if (column < 0) continue;
    const note = sheet.getCell(index + 1, column + 1);
    note.value = stripControls(String(table[index]![column]));
    note.alignment = { ...note.alignment, horizontal: 'left' };
  }
  for (let column = 1; column <= width; column++) {
    const header = sheet.getCell(1, column);
    header.font = { name: fonts.latin, size: 11, bold: true, color: argb(colors.white) };
    header.fill = solid(accent);
    if (!plan.total) continue;
    const total = sheet.getCell(table.length, column);
    total.font = { name: fonts.latin, size: 11, bold: true };
    total.fill = solid(colors.shade);
    total.border = { top: { style: 'thin', color: argb(accent) } };
  }
  const header = sheet.getRow(1);
  header.height = Math.max(header.height ?? 0, 24);
  sheet.views = [{ state: 'frozen', ySplit: 1, showGridLines: false }];
  if (hasFilter) sheet.autoFilter = `A1:${cellAddress(rows.length, width)}`;
  const orientation = width > 6 || plan.charts.length > 0 ? 'landscape' : 'portrait';
  Object.assign(sheet.pageSetup, {
    orientation,
    fitToPage: true,
    fitToHeight: 0,
    printTitlesRow: '1:1',
  });
  return operations.flat();
}

function writeColumn(
  sheet: ExcelJS.Worksheet,
  column: ExcelJS.Column,
  entries: Entry[],
  plan: ColumnPlan & { widest: number; hasFilter: boolean },
  lastDataRow: number,
): Operation[] {
  const symbols = new Set(entries.flatMap((entry) => readAmount(entry)?.symbol ?? []));
  // Amounts that may have several currencies stay text, because they must not be added up.
  const hasOneCurrency =
    symbols.size === 1 && !entries.slice(1, lastDataRow).some((entry) => typeof entry === 'number');
  const contents = entries.map(
    (entry) => (hasOneCurrency && readAmount(entry)) || interpret(entry),
  );
  const amountFormats = hasOneCurrency
    ? entries.flatMap((each) => readAmount(each)?.format ?? [])
    : [];
  // A total looks like its amounts, with cents if one of them has any.
  const totalFormat = amountFormats.find((format) => format.includes('.')) ?? amountFormats[0];
  const data = contents.slice(1, lastDataRow);
  const isToFillIn = !plan.formula && data.every((each) => 'value' in each && each.value === null);
  const isText =
    isToFillIn || data.some((each) => 'value' in each && typeof each.value === 'string');
  const operations: Operation[] = [];
  const fill = (range: string, value: Entry) =>
    operations.push({ op: 'fill', sheet: sheet.name, range, value });
  let width = 10;
  for (const [index, content] of contents.entries()) {
    const cell = sheet.getCell(index + 1, column.number);
    const ownFormat = 'formula' in content ? totalFormat : content.format;
    const format = (index > 0 && plan.format) || ownFormat || 'General';
    // A formula's result is not known yet, so there is room for a large amount.
    const value = 'value' in content ? content.value : 1_000_000;
    if ('formula' in content) fill(cell.address, entries[index] ?? null);
    else cell.value = typeof value === 'string' ? stripControls(value) : value;
    const shown = formatNumber(format, value, { throws: false });
    const needed = measure(shown);
    width = Math.max(width, needed);
    const widest = plan.width ?? plan.widest;
    const lines = shown
      .split('\n')
      .reduce((sum, line) => sum + Math.ceil((estimateWidth(line) || 1) / widest), 0);
    const row = sheet.getRow(index + 1);
    // Not every program makes room for wrapped text by itself.
    if (lines > 1) row.height = Math.max(row.height ?? 0, lines * lineHeight);
    cell.style = {
      numFmt: format,
      border: { bottom: { style: 'thin', color: argb(colors.rule) } },
      alignment: {
        horizontal: isText ? 'left' : 'right',
        vertical: 'middle',
        // The filter's button covers the end of a header. LibreOffice indents only some cells on the right.
        indent: isText ? 1 : index === 0 && plan.hasFilter ? 2 : 0,
        wrapText: needed > widest || lines > 1,
      },
    };
    if (plan.choices && index > 0 && index < lastDataRow) {
      cell.dataValidation = {
        type: 'list',
        allowBlank: true,
        formulae: [`"${plan.choices.join(',')}"`],
      };
    }
  }
  column.width = plan.width ?? Math.min(Math.max(width, plan.formula ? 16 : 0), plan.widest);
  if (plan.formula && lastDataRow > 1)
    fill(`${column.letter}2:${column.letter}${lastDataRow}`, plan.formula);
  return operations;
}
