import { format as formatNumber } from 'numfmt';
import * as z from 'zod';
import { applyEach, type Output } from '../common/command-line.ts';
import { InputError } from '../common/input-error.ts';
import { colors, estimateWidth } from '../common/theme.ts';
import { append, attribute, child, children, clone, descendants, remove } from '../ooxml/xml.ts';
import {
  type Area,
  cellAddress,
  columnLetters,
  columnNumber,
  formatArea,
  parseArea,
  sequence,
} from './address.ts';
import { addChart, addPicture, chartFields, pictureFields, refreshCharts } from './drawings.ts';
import { type Entry, entrySchema, interpret, sheetNameSchema } from './entry.ts';
import { moveFormula } from './formulas/tokens.ts';
import { renameSheet } from './rewrite-formulas.ts';
import type { Cell, Sheet } from './sheet.ts';
import { shiftCells } from './shift-cells.ts';
import { formatFields } from './styles.ts';
import type { Workbook } from './workbook.ts';

const maxCellsPerOperation = 200_000;
const defaultColumnWidth = 8.43;
const sheet = z.string().optional();
const count = z.int().min(1).max(10_000).default(1);
const rowsFields = { sheet, row: z.int().min(1), count };
const columnsFields = { sheet, column: z.string().regex(/^[A-Z]{1,3}$/i), count };

export const operationSchema = z.discriminatedUnion('op', [
  z.strictObject({
    op: z.literal('set'),
    sheet,
    at: z.string(),
    rows: z.array(z.array(entrySchema)),
  }),
  z.strictObject({ op: z.literal('fill'), sheet, range: z.string(), value: entrySchema }),
  z.strictObject({
    op: z.literal('format'),
    sheet,
    range: z.string(),
    /** A cell whose whole format is taken over first, such as "Costs!A1". */
    like: z.string().optional(),
    ...formatFields,
  }),
  z.strictObject({
    op: z.literal('width'),
    sheet,
    columns: z.string(),
    width: z.number().min(0).max(255),
  }),
  z.strictObject({ op: z.literal('insertRows'), ...rowsFields }),
  z.strictObject({ op: z.literal('deleteRows'), ...rowsFields }),
  z.strictObject({ op: z.literal('insertColumns'), ...columnsFields }),
  z.strictObject({ op: z.literal('deleteColumns'), ...columnsFields }),
  z.strictObject({ op: z.literal('addSheet'), name: sheetNameSchema }),
  z.strictObject({ op: z.literal('renameSheet'), sheet, name: sheetNameSchema }),
  z.strictObject({ op: z.literal('chart'), sheet, ...chartFields }),
  z.strictObject({ op: z.literal('picture'), sheet, ...pictureFields }),
]);

export type Operation = z.infer<typeof operationSchema>;

/** Applies the operations and calculates what they affect. */
export async function editWorkbook(
  workbook: Workbook,
  operations: Operation[],
  { accent = colors.accent, finish }: { accent?: string; finish?: () => void } = {},
): Promise<Output> {
  await applyEach(operations, (operation) => apply(workbook, operation, accent));
  const notes = workbook.calculate();
  refreshCharts(workbook);
  finish?.();
  workbook.archive.removeOrphans();
  return { content: workbook.archive.save(), notes };
}

async function apply(workbook: Workbook, operation: Operation, accent: string): Promise<void> {
  if (operation.op === 'addSheet') return workbook.addSheet(operation.name);
  if (operation.op === 'renameSheet') return renameSheet(workbook, operation.sheet, operation.name);
  const target = workbook.editSheet(operation.sheet);
  switch (operation.op) {
    case 'set':
      return setRows(workbook, target, operation.at, operation.rows);
    case 'fill':
      return fill(workbook, target, operation.range, operation.value);
    case 'format':
      return format(workbook, target, operation);
    case 'width':
      return setWidth(target, operation.columns, operation.width);
    case 'insertRows':
    case 'deleteRows': {
      const shift = operation.op === 'insertRows' ? operation.count : -operation.count;
      return shiftCells(workbook, target.name, { axis: 'row', at: operation.row, count: shift });
    }
    case 'insertColumns':
    case 'deleteColumns': {
      const shift = operation.op === 'insertColumns' ? operation.count : -operation.count;
      const at = columnNumber(operation.column);
      return shiftCells(workbook, target.name, { axis: 'column', at, count: shift });
    }
    case 'chart':
      return addChart(workbook, target, operation, accent);
    case 'picture':
      return addPicture(workbook, target, operation);
  }
}

function format(
  workbook: Workbook,
  target: Sheet,
  { range, like, ...aspects }: Extract<Operation, { op: 'format' }>,
): void {
  const model = like === undefined ? undefined : workbook.locate(like, target);
  const style =
    model && attribute(model.sheet.ensure(model.area.top, model.area.left).element, 's');
  for (const cell of ensureCells(workbook, target, range)) {
    if (model) cell.element.setAttribute('s', style ?? '0');
    workbook.styles.apply(cell, aspects);
  }
}

function setRows(workbook: Workbook, target: Sheet, at: string, rows: Entry[][]): void {
  const { top, left } = parseArea(at);
  const merged = children(child(target.root, 'mergeCells')).map((each) =>
    parseArea(attribute(each, 'ref') ?? ''),
  );
  for (const [down, entries] of rows.entries()) {
    for (const [across, entry] of entries.entries()) {
      const [row, column] = [top + down, left + across];
      if (entry !== null && entry !== '') assertVisible(merged, row, column);
      enter(workbook, target, target.ensure(row, column), entry);
    }
  }
}

/** Of merged cells, only the first one shows its value. */
function assertVisible(merged: Area[], row: number, column: number): void {
  const area = merged.find(
    ({ top, left, bottom, right }) =>
      top <= row && row <= bottom && left <= column && column <= right,
  );
  if (!area || (area.top === row && area.left === column)) return;
  throw new InputError(
    `${cellAddress(row, column)} is hidden, because ${formatArea(area)} are merged. Write to ${cellAddress(area.top, area.left)}, or pass null for this cell.`,
  );
}

/** Enters a value into every cell. A formula is written for the first cell and adapts to the others. */
function fill(workbook: Workbook, target: Sheet, range: string, entry: Entry): void {
  const { top, left } = parseArea(range);
  const isFormula = typeof entry === 'string' && entry.startsWith('=');
  for (const cell of ensureCells(workbook, target, range)) {
    enter(
      workbook,
      target,
      cell,
      isFormula ? moveFormula(entry, cell.row - top, cell.column - left) : entry,
    );
  }
}

function enter(workbook: Workbook, target: Sheet, cell: Cell, entry: Entry): void {
  const content = interpret(entry);
  if ('formula' in content) target.setFormula(cell, content.formula);
  else {
    const { value, format, isDate } = content;
    target.setValue(cell, isDate ? Number(value) - workbook.dateOffset : value);
    const keepsFormat = isDate
      ? workbook.styles.isDate(cell)
      : workbook.styles.hasNumberFormat(cell);
    if (format && !keepsFormat) {
      workbook.styles.apply(cell, { format });
      makeRoom(target, cell.column, formatNumber(format, value, { throws: false }));
    }
  }
  renameTableColumn(workbook, target, cell);
}

/** Excel reports damage if a table's column name differs from its header cell. */
function renameTableColumn({ archive }: Workbook, target: Sheet, cell: Cell): void {
  for (const table of archive.related(target.part, 'table').map((part) => archive.xml(part))) {
    const { top, left } = parseArea(attribute(table, 'ref') ?? '');
    if (cell.row !== top || attribute(table, 'headerRowCount') === '0') continue;
    const column = descendants(table, 'tableColumn')[cell.column - left];
    if (!column) continue;
    if (typeof cell.value !== 'string') throw new InputError('The header of a table must be text.');
    column.setAttribute('name', cell.value);
  }
}

function ensureCells(workbook: Workbook, target: Sheet, range: string): Cell[] {
  const { top, left, bottom, right } = workbook.clip(parseArea(range), target);
  if ((bottom - top + 1) * (right - left + 1) > maxCellsPerOperation) {
    throw new InputError(`${range} has more than ${maxCellsPerOperation} cells.`);
  }
  return sequence(top, bottom).flatMap((row) =>
    sequence(left, right).map((column) => target.ensure(row, column)),
  );
}

/** Widens a column to which nobody has given a width. Excel shows a date or number that does not fit as "####". */
function makeRoom(target: Sheet, column: number, text: string): void {
  const element = target.findColumn(column);
  const is = (name: string) => /^(?:1|true)$/.test(attribute(element, name) ?? '');
  if (is('hidden') || (is('customWidth') && !is('bestFit'))) return;
  const defaults = child(target.root, 'sheetFormatPr');
  const width = attribute(element, 'width') ?? attribute(defaults, 'defaultColWidth');
  const needed = estimateWidth(text) + 2;
  if (needed <= Number(width ?? defaultColumnWidth)) return;
  setWidth(target, columnLetters(column), needed);
  target.findColumn(column)!.setAttribute('bestFit', '1');
}

export function setWidth(target: Sheet, columns: string, width: number): void {
  const { left, right } = parseArea(columns);
  const list = target.ensureChild('cols');
  for (const column of sequence(left, right)) {
    const element =
      target.findColumn(column) ?? append(list, `<col min="${column}" max="${column}"/>`);
    const [min, max] = [Number(attribute(element, 'min')), Number(attribute(element, 'max'))];
    // One element can describe several columns, and the others keep their width.
    const pieces = [
      [min, column - 1],
      [column, column],
      [column + 1, max],
    ] as const;
    for (const [first, last] of pieces.filter(([from, to]) => from <= to)) {
      const piece = clone(element);
      const changes = {
        min: first,
        max: last,
        ...(first === column && { width, customWidth: 1, bestFit: 0 }),
      };
      for (const [name, value] of Object.entries(changes)) piece.setAttribute(name, String(value));
      list.insertBefore(
        piece,
        children(list).find((each) => Number(attribute(each, 'min')) > first) ?? null,
      );
    }
    remove(element);
  }
}
