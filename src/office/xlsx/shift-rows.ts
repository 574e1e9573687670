import type { Element } from '@xmldom/xmldom';
import { InputError } from '../common/input-error.ts';
import { attribute, child, children, descendants, is, remove } from '../ooxml/xml.ts';
import { cellAddress, formatArea, parseArea, sequence } from './address.ts';
import { listCharts } from './drawings.ts';
import {
  mapReferences,
  type RowShift,
  shiftArea,
  type Token,
  tokenize,
} from './formulas/tokens.ts';
import type { Sheet } from './sheet.ts';
import type { Workbook } from './workbook.ts';

const maxReported = 5;
const formulaElements = ['f', 'formula', 'formula1', 'formula2', 'xm:f'];

/** Inserts or deletes rows, and moves everything that refers to the rows below. New rows look like the one above. */
export function shiftRows(
  workbook: Workbook,
  sheetName: string | undefined,
  shift: RowShift,
): void {
  const { archive } = workbook;
  const sheet = workbook.editSheet(sheetName);
  const tables = archive.related(sheet.part, 'table').map((part) => archive.xml(part));
  assertMovable(workbook, sheet, tables, shift);
  const comments = archive
    .related(sheet.part, 'comments', 'threadedComment')
    .map((part) => archive.xml(part));
  reportSheetRanges(workbook, sheet.name, shift);
  shiftFormulas(workbook, sheet.name, shift);
  for (const root of [sheet.root, ...tables, ...comments]) shiftRanges(root, shift);
  for (const source of workbook.listPivotSources(sheet.name)) {
    const moved = shiftArea(attribute(source, 'ref')!, shift);
    if (moved) source.setAttribute('ref', moved);
  }
  shiftPageBreaks(sheet, shift);
  shiftCells(sheet, shift);
  shiftAnchors(workbook, sheet, shift);

  const shifted = workbook.reload(workbook.getSheet(sheet.name));
  // References to whole columns keep their text, so the values that moved count as changed.
  for (const cell of shifted.listCells())
    cell.isChanged ||= cell.row >= shift.at - 1 && !cell.formula;
  child(shifted.root, 'dimension')?.setAttribute('ref', formatArea(shifted.usedArea));
  const models = shifted.listCells().filter(({ row }) => row === shift.at - 1);
  for (const row of sequence(shift.at, shift.at + shift.count - 1)) {
    for (const { column, element } of models) {
      shifted.ensure(row, column).element.setAttribute('s', attribute(element, 's') ?? '0');
    }
  }
}

function assertMovable(
  { archive }: Workbook,
  sheet: Sheet,
  tables: Element[],
  shift: RowShift,
): void {
  if (archive.related(sheet.part, 'pivotTable').length > 0) {
    throw new InputError('Rows cannot be moved on a sheet with a pivot table.');
  }
  for (const table of tables) {
    const { top, bottom } = parseArea(attribute(table, 'ref') ?? '');
    if ([`${top}:${top}`, `${top + 1}:${bottom}`].every((rows) => shiftArea(rows, shift))) continue;
    throw new InputError(
      `The table ${attribute(table, 'name')} needs its header and at least one row.`,
    );
  }
}

/** Moves merged cells, filters, conditional formats, validations, links and comments. */
function shiftRanges(root: Element, shift: RowShift): void {
  const move = (list: string) =>
    list
      .split(' ')
      .flatMap((area) => shiftArea(area, shift) ?? [])
      .join(' ');
  for (const element of [root, ...descendants(root)]) {
    if (is(element, 'xm:sqref')) {
      element.textContent = move(element.textContent ?? '');
      if (!element.textContent) removeFromList(element.parentNode as Element);
    }
    if (is(element, 'selection') || is(element, 'dimension')) continue;
    for (const name of ['ref', 'sqref'].filter((each) => element.hasAttribute(each))) {
      const moved = move(attribute(element, name)!);
      // One cell cannot be merged, and programs report a file that says so as damaged.
      if (moved && !(is(element, 'mergeCell') && isSingleCell(moved)))
        element.setAttribute(name, moved);
      else removeFromList(element);
    }
  }
}

function isSingleCell(area: string): boolean {
  const { top, left, bottom, right } = parseArea(area);
  return top === bottom && left === right;
}

/** Moves the page breaks, which stand below the row that they name. */
function shiftPageBreaks(sheet: Sheet, { at, count }: RowShift): void {
  const list = child(sheet.root, 'rowBreaks');
  const rows = new Set<number>();
  for (const element of children(list)) {
    const row = Number(attribute(element, 'id'));
    const moved = row < at ? row : Math.max(row + count, at - 1);
    if (moved > 0 && !rows.has(moved)) element.setAttribute('id', String(moved));
    else removeFromList(element);
    rows.add(moved);
  }
  const manual = children(list).filter((element) =>
    /^(?:1|true)$/.test(attribute(element, 'man') ?? ''),
  );
  if (list?.parentNode) list.setAttribute('manualBreakCount', String(manual.length));
}

function removeFromList(element: Element): void {
  const list = element.parentNode as Element;
  remove(element);
  const count = children(list).length;
  if (list.hasAttribute('count')) list.setAttribute('count', String(count));
  // Of these lists, only that of the comments may be empty.
  if (count === 0 && list !== list.ownerDocument?.documentElement && !is(list, 'commentList'))
    remove(list);
}

function shiftCells(sheet: Sheet, shift: RowShift): void {
  for (const row of children(child(sheet.root, 'sheetData'))) {
    for (const element of [row, ...children(row, 'c')]) {
      const moved = shiftArea(attribute(element, 'r') ?? '', shift);
      if (moved) element.setAttribute('r', moved);
      else remove(element);
    }
  }
}

/** Moves pictures, charts and the boxes of comments. Their rows count from 0. */
function shiftAnchors({ archive }: Workbook, sheet: Sheet, { at, count }: RowShift): void {
  for (const part of archive.related(sheet.part, 'drawing', 'vmlDrawing')) {
    for (const element of descendants(archive.xml(part))) {
      const row = Number(element.textContent);
      if (element.localName?.toLowerCase() !== 'row' || row < at - 1) continue;
      const moved = Math.max(row + count, at - 1);
      element.textContent = String(moved);
      moveCommentBox(element, moved - row);
    }
  }
}

/** Moves the box of a comment as far as its cell. The third and the seventh number of its place are rows. */
function moveCommentBox(row: Element, distance: number): void {
  const box = children(row.parentNode as Element).find(({ localName }) => localName === 'Anchor');
  const place = box?.textContent?.split(',').map(Number);
  if (!box || place?.length !== 8) return;
  const shift = Math.max(distance, -place[2]!);
  box.textContent = place
    .map((number, index) => (index === 2 || index === 6 ? number + shift : number))
    .join(', ');
}

/** A reference to several sheets stays as it is, because the rows moved on one of them only. */
function reportSheetRanges(workbook: Workbook, name: string, shift: RowShift): void {
  const isAffected = ({ sheet, area }: Token) =>
    sheet?.includes(':') &&
    workbook.findSheets(sheet).some((each) => each.name === name) &&
    shiftArea(area!, shift) !== area;
  const affected = workbook.sheets.flatMap((sheet) =>
    sheet
      .listCells()
      .filter(({ formula }) => formula?.includes(':') && tokenize(formula).some(isAffected))
      .map(({ row, column }) => `${sheet.name}!${cellAddress(row, column)}`),
  );
  if (affected.length === 0) return;
  const more = affected.length > maxReported ? ` and ${affected.length - maxReported} more` : '';
  workbook.notes.push(
    `The rows moved on "${name}" only, but these formulas read the same cells of several sheets: ${affected.slice(0, maxReported).join(', ')}${more}. Move the rows on the other sheets too, or correct the formulas.`,
  );
}

function shiftFormulas(workbook: Workbook, name: string, shift: RowShift): void {
  const rewrite = (formula: string, home = '') =>
    mapReferences(formula, (area, sheet = home) =>
      sheet.toLowerCase() === name.toLowerCase() ? shiftArea(area, shift) : area,
    );
  const update = (element: Element, home?: string) => {
    const formula = rewrite(element.textContent ?? '', home);
    if (formula !== element.textContent) element.textContent = formula;
  };
  for (const element of workbook.listNames()) update(element);
  for (const sheet of workbook.sheets) {
    const affected = sheet
      .listCells()
      .filter(({ formula }) => formula && rewrite(formula, sheet.name) !== formula);
    if (affected.length > 0) sheet.makeExplicit();
    for (const cell of affected) cell.isChanged = true;
    for (const element of descendants(sheet.root, ...formulaElements)) update(element, sheet.name);
    for (const chart of listCharts(workbook, sheet)) {
      for (const element of descendants(chart, 'c:f')) update(element);
    }
    if (affected.length > 0) workbook.reload(sheet);
  }
}
