import type { Element } from '@xmldom/xmldom';
import { InputError } from '../common/input-error.ts';
import { attribute, child, children, descendants, is, remove } from '../ooxml/xml.ts';
import { formatArea, parseArea, sequence } from './address.ts';
import { listCharts } from './drawings.ts';
import { mapReferences, type RowShift, shiftArea } from './formulas/tokens.ts';
import type { Sheet } from './sheet.ts';
import type { Workbook } from './workbook.ts';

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
  shiftFormulas(workbook, sheet.name, shift);
  for (const root of [sheet.root, ...tables, ...comments]) shiftRanges(root, shift);
  for (const source of workbook.listPivotSources(sheet.name)) {
    const moved = shiftArea(attribute(source, 'ref')!, shift);
    if (moved) source.setAttribute('ref', moved);
  }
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
      if (moved) element.setAttribute(name, moved);
      else removeFromList(element);
    }
  }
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
      element.textContent = String(Math.max(row + count, at - 1));
    }
  }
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
