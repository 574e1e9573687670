import type { Element } from '@xmldom/xmldom';
import { InputError } from '../common/input-error.ts';
import {
  append,
  attribute,
  build,
  child,
  children,
  escapeXml,
  insertInOrder,
  remove,
} from '../ooxml/xml.ts';
import { type Area, cellAddress, formatArea, parseArea } from './address.ts';
import { addFunctionPrefixes, moveFormula } from './formulas/tokens.ts';
import type { Scalar } from './formulas/values.ts';
import type { StoredRow } from './stored-rows.ts';

/** The children of a worksheet, in the order that the schema requires. */
const elementOrder =
  `sheetPr dimension sheetViews sheetFormatPr cols sheetData sheetCalcPr sheetProtection
  protectedRanges scenarios autoFilter sortState dataConsolidate customSheetViews mergeCells phoneticPr
  conditionalFormatting dataValidations hyperlinks printOptions pageMargins pageSetup headerFooter rowBreaks
  colBreaks customProperties cellWatches ignoredErrors smartTags drawing legacyDrawing legacyDrawingHF drawingHF
  picture oleObjects controls webPublishItems tableParts extLst`.split(/\s+/);

export interface Cell {
  row: number;
  column: number;
  element: Element;
  formula?: string;
  /** Whether the formula applies its operators to whole ranges. */
  isArrayFormula?: boolean;
  /** Undefined for a formula that has not been calculated. */
  value: Scalar | undefined;
  isChanged: boolean;
}

interface Row {
  element: Element;
  cells: Map<number, Cell>;
}

/** The cells whose formulas were written by this program, which may still choose how they are stored. */
const newFormulas = new WeakSet<Element>();

/** The cells of a worksheet. Every change is made to its XML at once. */
export class Sheet {
  name: string;
  readonly part: string;
  readonly root: Element;
  lastRow = 1;
  lastColumn = 1;
  /** Rows without cells can follow `lastRow`. */
  #lastRowElement: number;
  readonly #rows = new Map<number, Row>();

  constructor(name: string, part: string, root: Element, rows: StoredRow[]) {
    this.name = name;
    this.part = part;
    this.root = root;
    let row = 0;
    const origins = new Map<string, Cell>();
    for (const { element: rowElement, number, cells } of rows) {
      row = Number(number ?? row + 1);
      this.#rows.set(row, { element: rowElement, cells: new Map() });
      let column = 0;
      for (const { address, formulaGroup, ...stored } of cells) {
        column = address ? parseArea(address).left : column + 1;
        const cell = { row, column, ...stored, isChanged: false };
        this.#register(cell);
        if (formulaGroup !== undefined) expandFormula(cell, formulaGroup, origins);
      }
    }
    this.#lastRowElement = row;
  }

  #register(cell: Cell): Cell {
    this.#rows.get(cell.row)!.cells.set(cell.column, cell);
    this.lastRow = Math.max(this.lastRow, cell.row);
    this.lastColumn = Math.max(this.lastColumn, cell.column);
    return cell;
  }

  get usedArea(): Area {
    return { top: 1, left: 1, bottom: this.lastRow, right: this.lastColumn };
  }

  /** The last column with a value. Empty cells with a format often go on far to the right. */
  get lastContentColumn(): number {
    return this.listCells().reduce(
      (last, { column, value }) => (value === null ? last : Math.max(last, column)),
      1,
    );
  }

  find(row: number, column: number): Cell | undefined {
    return this.#rows.get(row)?.cells.get(column);
  }

  hasContent(row: number): boolean {
    const cells = this.#rows.get(row)?.cells.values() ?? [];
    return Array.from(cells).some(({ value }) => value !== null);
  }

  listCells(): Cell[] {
    return [...this.#rows.values()].flatMap(({ cells }) => [...cells.values()]);
  }

  /** Gives each cell its own address and formula text, so that it can change or move independently. */
  makeExplicit(): void {
    for (const [row, { element }] of this.#rows) element.setAttribute('r', String(row));
    for (const { row, column, element, formula } of this.listCells()) {
      element.setAttribute('r', cellAddress(row, column));
      const stored = child(element, 'f');
      if (!stored || attribute(stored, 't') !== 'shared') continue;
      for (const name of ['t', 'si', 'ref']) stored.removeAttribute(name);
      stored.textContent = formula ?? '';
    }
  }

  /** Returns the cell. One that has to be created takes the format of its row or column. */
  ensure(row: number, column: number): Cell {
    const existing = this.find(row, column);
    if (existing) return existing;
    const { element: rowElement, cells } = this.#ensureRow(row);
    const style = attribute(rowElement, 's') ?? attribute(this.findColumn(column), 'style');
    const element = build(rowElement, `<c r="${cellAddress(row, column)}"/>`);
    if (style) element.setAttribute('s', style);
    rowElement.insertBefore(element, findFollowing(cells, column, this.lastColumn));
    rowElement.removeAttribute('spans');
    const cell = this.#register({ row, column, element, value: null, isChanged: false });
    child(this.root, 'dimension')?.setAttribute('ref', formatArea(this.usedArea));
    return cell;
  }

  #ensureRow(row: number): Row {
    if (!this.#rows.has(row)) {
      const element = build(this.root, `<row r="${row}"/>`);
      const following = findFollowing(this.#rows, row, this.#lastRowElement);
      this.ensureChild('sheetData').insertBefore(element, following);
      this.#lastRowElement = Math.max(this.#lastRowElement, row);
      this.#rows.set(row, { element, cells: new Map() });
    }
    return this.#rows.get(row)!;
  }

  findColumn(column: number): Element | undefined {
    return children(child(this.root, 'cols')).find(
      (each) =>
        Number(attribute(each, 'min')) <= column && column <= Number(attribute(each, 'max')),
    );
  }

  /** Returns a child of the worksheet, which is created in its place if it is missing. */
  ensureChild(name: string): Element {
    const successors = elementOrder.slice(elementOrder.indexOf(name) + 1);
    return (
      child(this.root, name) ?? insertInOrder(this.root, build(this.root, `<${name}/>`), successors)
    );
  }

  setValue(cell: Cell, value: Exclude<Scalar, Error>): void {
    const range = attribute(child(cell.element, 'f'), 'ref');
    if (range?.includes(':'))
      throw new InputError(`${range} holds one array formula, which cannot be changed here.`);
    remove(...children(cell.element));
    for (const name of ['t', 'cm', 'vm']) cell.element.removeAttribute(name);
    Object.assign(cell, { value, formula: undefined, isArrayFormula: false, isChanged: true });
    if (typeof value === 'string') {
      cell.element.setAttribute('t', 'inlineStr');
      append(cell.element, `<is><t xml:space="preserve">${escapeXml(value)}</t></is>`);
    } else if (value !== null) this.storeResult(cell, value);
  }

  setFormula(cell: Cell, formula: string): void {
    this.setValue(cell, null);
    cell.formula = addFunctionPrefixes(formula);
    append(cell.element, `<f>${escapeXml(cell.formula)}</f>`);
    this.storeResult(cell, undefined);
    newFormulas.add(cell.element);
  }

  /** Makes a new formula apply its operators to whole ranges. Returns whether it does so. */
  markAsArrayFormula(cell: Cell): boolean {
    if (cell.isArrayFormula) return true;
    if (!newFormulas.has(cell.element)) return false;
    const formula = child(cell.element, 'f')!;
    formula.setAttribute('t', 'array');
    formula.setAttribute('ref', cellAddress(cell.row, cell.column));
    return true;
  }

  storeResult(cell: Cell, value: Scalar | undefined): void {
    cell.value = value;
    remove(child(cell.element, 'v'));
    cell.element.removeAttribute('t');
    if (value === undefined || value === null) return;
    const [type, text] = encodeValue(value);
    if (type) cell.element.setAttribute('t', type);
    append(cell.element, `<v>${escapeXml(text)}</v>`);
  }
}

/** Returns whether the cell has a formula that has not been calculated. */
export function lacksValue({ formula, value }: Cell): boolean {
  return formula !== undefined && value === undefined;
}

/** Gives a cell the formula that it shares with the first cell of its group. */
function expandFormula(cell: Cell, group: string, origins: Map<string, Cell>): void {
  const origin = origins.get(group);
  if (cell.formula) origins.set(group, cell);
  else if (origin) {
    const [rows, columns] = [cell.row - origin.row, cell.column - origin.column];
    cell.formula = moveFormula(origin.formula!, rows, columns);
  }
}

function findFollowing(
  entries: Map<number, { element: Element }>,
  number: number,
  last: number,
): Element | null {
  for (let next = number + 1; next <= last; next++) {
    if (entries.has(next)) return entries.get(next)!.element;
  }
  return null;
}

function encodeValue(value: NonNullable<Scalar>): [type: string, text: string] {
  if (value instanceof Error) return ['e', value.message];
  if (typeof value === 'boolean') return ['b', value ? '1' : '0'];
  return [typeof value === 'string' ? 'str' : '', String(value)];
}
