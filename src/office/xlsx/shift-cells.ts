import type { Element } from '@xmldom/xmldom';
import { InputError } from '../common/input-error.ts';
import { attribute, child, children, descendants, is, remove } from '../ooxml/xml.ts';
import { cellAddress, columnLetters, formatArea, parseArea, sequence } from './address.ts';
import { mapReferences, type Shift, shiftArea, type Token, tokenize } from './formulas/tokens.ts';
import { rewriteFormulas } from './rewrite-formulas.ts';
import type { Sheet } from './sheet.ts';
import type { Workbook } from './workbook.ts';

const maxReported = 5;

/**
 * Inserts or deletes rows or columns, and moves everything that refers to what follows them. New ones look like the one
 * before.
 */
export function shiftCells(workbook: Workbook, sheetName: string | undefined, shift: Shift): void {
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
  shiftColumnFormats(sheet, shift);
  moveCells(sheet, shift);
  shiftAnchors(workbook, sheet, shift);

  const shifted = workbook.reload(workbook.getSheet(sheet.name));
  // References to whole columns keep their text, so the values that moved count as changed.
  for (const cell of shifted.listCells())
    cell.isChanged ||= cell[shift.axis] >= shift.at - 1 && !cell.formula;
  child(shifted.root, 'dimension')?.setAttribute('ref', formatArea(shifted.usedArea));
  const models = shifted.listCells().filter((cell) => cell[shift.axis] === shift.at - 1);
  for (const added of sequence(shift.at, shift.at + shift.count - 1)) {
    for (const model of models) {
      const [row, column] = shift.axis === 'row' ? [added, model.column] : [model.row, added];
      const style = attribute(model.element, 's') ?? '0';
      shifted.ensure(row, column).element.setAttribute('s', style);
    }
  }
}

function assertMovable({ archive }: Workbook, sheet: Sheet, tables: Element[], shift: Shift): void {
  if (archive.related(sheet.part, 'pivotTable').length > 0) {
    throw new InputError('Cells cannot be moved on a sheet with a pivot table.');
  }
  if (shift.axis === 'column') return assertWholeColumns(sheet, tables, shift);
  for (const table of tables) {
    const { top, bottom } = parseArea(attribute(table, 'ref') ?? '');
    if ([`${top}:${top}`, `${top + 1}:${bottom}`].every((rows) => shiftArea(rows, shift))) continue;
    throw new InputError(
      `The table ${attribute(table, 'name')} needs its header and at least one row.`,
    );
  }
}

/** A table lists its columns, and a filter those that it hides. */
function assertWholeColumns(sheet: Sheet, tables: Element[], shift: Shift): void {
  const widthOf = (area: string) => parseArea(area).right - parseArea(area).left;
  for (const table of tables) {
    const area = attribute(table, 'ref') ?? '';
    const moved = shiftArea(area, shift);
    if (moved && widthOf(moved) === widthOf(area)) continue;
    throw new InputError(
      `The columns of the table ${attribute(table, 'name')} cannot be changed here. Put new ones beside it.`,
    );
  }
  if (descendants(sheet.root, 'filterColumn').length > 0)
    throw new InputError('The sheet is filtered. Ask the user to show all rows first.');
}

/** Moves merged cells, filters, conditional formats, validations, links and comments. */
function shiftRanges(root: Element, shift: Shift): void {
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

/** Moves the page breaks, which stand behind the row or column that they name. */
function shiftPageBreaks(sheet: Sheet, { axis, at, count }: Shift): void {
  const list = child(sheet.root, axis === 'row' ? 'rowBreaks' : 'colBreaks');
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

/** Moves the widths and formats of columns. A new column is as wide as the one before it. */
function shiftColumnFormats(sheet: Sheet, shift: Shift): void {
  if (shift.axis === 'row') return;
  for (const element of children(child(sheet.root, 'cols'))) {
    const [first, last] = [Number(attribute(element, 'min')), Number(attribute(element, 'max'))];
    const moved = shiftArea(`${columnLetters(first)}:${columnLetters(last)}`, shift);
    if (!moved) {
      removeFromList(element);
      continue;
    }
    const { left, right } = parseArea(moved);
    element.setAttribute('min', String(left));
    element.setAttribute(
      'max',
      String(last === shift.at - 1 ? last + Math.max(shift.count, 0) : right),
    );
  }
}

function moveCells(sheet: Sheet, shift: Shift): void {
  for (const row of children(child(sheet.root, 'sheetData'))) {
    if (shift.axis === 'column') row.removeAttribute('spans');
    for (const element of [row, ...children(row, 'c')]) {
      const moved = shiftArea(attribute(element, 'r') ?? '', shift);
      if (moved) element.setAttribute('r', moved);
      else remove(element);
    }
  }
}

/** Moves pictures, charts and the boxes of comments. Their rows and columns count from 0. */
function shiftAnchors({ archive }: Workbook, sheet: Sheet, { axis, at, count }: Shift): void {
  const names = axis === 'row' ? ['row'] : ['col', 'column'];
  for (const part of archive.related(sheet.part, 'drawing', 'vmlDrawing')) {
    for (const element of descendants(archive.xml(part))) {
      const place = Number(element.textContent);
      if (!names.includes(element.localName?.toLowerCase() ?? '') || place < at - 1) continue;
      const moved = Math.max(place + count, at - 1);
      element.textContent = String(moved);
      moveCommentBox(element, moved - place, axis);
    }
  }
}

/**
 * Moves the box of a comment as far as its cell. The first and the fifth number of its place are columns, the third and
 * the seventh rows.
 */
function moveCommentBox(cell: Element, distance: number, axis: Shift['axis']): void {
  const first = axis === 'row' ? 2 : 0;
  const box = children(cell.parentNode as Element).find(({ localName }) => localName === 'Anchor');
  const place = box?.textContent?.split(',').map(Number);
  if (!box || place?.length !== 8) return;
  const shift = Math.max(distance, -place[first]!);
  box.textContent = place
    .map((number, index) => (index === first || index === first + 4 ? number + shift : number))
    .join(', ');
}

/** A reference to several sheets stays as it is, because the cells moved on one of them only. */
function reportSheetRanges(workbook: Workbook, name: string, shift: Shift): void {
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
    `The cells moved on "${name}" only, but these formulas read the same cells of several sheets: ${affected.slice(0, maxReported).join(', ')}${more}. Do the same on the other sheets, or correct the formulas.`,
  );
}

function shiftFormulas(workbook: Workbook, name: string, shift: Shift): void {
  rewriteFormulas(workbook, (formula, home = '') =>
    mapReferences(formula, (area, sheet = home) =>
      sheet.toLowerCase() === name.toLowerCase() ? shiftArea(area, shift) : area,
    ),
  );
}
