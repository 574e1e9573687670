import { type Area, cellAddress, parseArea, sequence } from '../address.ts';
import { type Cell, lacksValue, type Sheet } from '../sheet.ts';
import type { Workbook } from '../workbook.ts';
import { callFunction, distinguishesCells, listElementwise } from './functions.ts';
import { type Expression, parseFormula } from './syntax.ts';
import { tokenize } from './tokens.ts';
import {
  currentSerial,
  type Grid,
  type Scalar,
  toGrid,
  Uncalculable,
  type Value,
} from './values.ts';

const maxRangeCells = 3_000_000;
const maxCachedRanges = 200;
const maxReported = 15;
/** Deeper chains of formulas would exceed the stack. */
const maxDepth = 50;

const currencyCodes = new Set(Intl.supportedValuesOf('currency'));

const lineFunctions = new Set(['ROW', 'COLUMN', 'ROWS', 'COLUMNS']);

type Reference = Extract<Expression, { kind: 'reference' }>;

interface Evaluation {
  sheet: Sheet;
  cell: Pick<Cell, 'row' | 'column'>;
  /** Set when an operator or function was applied to each cell of a range. */
  usesArrays: boolean;
  /** What a total probably gets wrong. */
  oddities: Set<string>;
}

/** Thrown for a cell that has to be calculated before the chain of formulas that leads to it. */
class DeepCell extends Error {
  readonly sheet: Sheet;
  readonly cell: Cell;

  constructor(sheet: Sheet, cell: Cell) {
    super('The chain of formulas is too long');
    this.sheet = sheet;
    this.cell = cell;
  }
}

/**
 * Calculates the formulas that have no value or depend on a changed cell. The others keep the value that the
 * spreadsheet program stored.
 */
export class Calculator {
  readonly #workbook: Workbook;
  readonly #states = new Map<Cell, 'running' | 'done'>();
  readonly #changedRanges = new Map<string, { bottom: number; isChanged: boolean }>();
  readonly #grids = new Map<string, Grid>();
  readonly #problems: string[] = [];
  readonly #now = currentSerial();
  #depth = 0;
  #isUpToDate = false;

  constructor(workbook: Workbook) {
    this.#workbook = workbook;
  }

  /** Updates the cells, and returns a line for each formula that fails or cannot be calculated. */
  run(): string[] {
    const { sheets, isEdited } = this.#workbook;
    // Most files have all their values. Looking for changes in them would take minutes for a long running total.
    if (isEdited || sheets.some((sheet) => sheet.listCells().some(lacksValue))) {
      for (const sheet of sheets) {
        for (const cell of sheet.listCells()) this.#updateChain(sheet, cell);
      }
    }
    this.#isUpToDate = true;
    const more = this.#problems.length - maxReported;
    return [...this.#problems.slice(0, maxReported), ...(more > 0 ? [`…and ${more} more.`] : [])];
  }

  /** Returns the result of a formula that no cell holds, after `run`. References that name no sheet read `home`. */
  evaluate(home: Sheet, formula: string): { values: Grid; problem?: string } {
    const cell = { row: 1, column: 1 };
    const evaluation: Evaluation = { sheet: home, cell, usesArrays: false, oddities: new Set() };
    const values = toGrid(this.#evaluate(parseFormula(formula), evaluation));
    return { values, problem: describeOddities(evaluation) };
  }

  /** Updates a cell whose formula may lead through thousands of others, as a running balance does. */
  #updateChain(sheet: Sheet, cell: Cell): void {
    if (cell.formula === undefined || this.#states.has(cell)) return;
    const waiting: Pick<DeepCell, 'sheet' | 'cell'>[] = [{ sheet, cell }];
    for (let next = waiting.at(-1); next; next = waiting.at(-1)) {
      this.#states.delete(next.cell);
      try {
        this.#update(next.sheet, next.cell);
        waiting.pop();
      } catch (error) {
        if (!(error instanceof DeepCell)) throw error;
        // Whoever reads it now is part of a circular reference.
        this.#states.set(next.cell, 'running');
        waiting.push(error);
      }
    }
  }

  #update(sheet: Sheet, cell: Cell): void {
    if (this.#isUpToDate || cell.formula === undefined || this.#states.has(cell)) return;
    if (this.#depth === maxDepth) throw new DeepCell(sheet, cell);
    this.#depth += 1;
    this.#states.set(cell, 'running');
    const report = (problem: string) =>
      this.#problems.push(`${sheet.name}!${cellAddress(cell.row, cell.column)} ${problem}.`);
    try {
      cell.isChanged ||= lacksValue(cell) || this.#readsChangedCell(sheet, cell.formula);
      if (cell.isChanged) {
        const { value, problem } = this.#calculate(sheet, cell, cell.formula);
        if (value instanceof Error) report(`gives ${value.message}`);
        else if (problem) report(problem);
      } else if (hasHiddenReferences(cell.formula) && this.#workbook.isEdited) {
        report('keeps its previous value until a spreadsheet program opens the file');
      }
    } catch (error) {
      if (error instanceof DeepCell) {
        this.#states.delete(cell);
        throw error;
      }
      cell.isChanged = true;
      sheet.storeResult(cell, undefined);
      const reason = error instanceof Uncalculable ? error.message : 'the calculation failed';
      report(`has no value until a spreadsheet program opens the file: ${reason}`);
    } finally {
      this.#depth -= 1;
    }
    this.#states.set(cell, 'done');
  }

  #calculate(sheet: Sheet, cell: Cell, formula: string): { value: Scalar; problem?: string } {
    const evaluation: Evaluation = { sheet, cell, usesArrays: false, oddities: new Set() };
    const [value, ...more] = toGrid(this.#evaluate(parseFormula(formula), evaluation)).flat();
    if (more.length > 0) throw new Uncalculable('its result fills several cells');
    if (evaluation.usesArrays && !sheet.markAsArrayFormula(cell))
      throw new Uncalculable('it takes one cell of a range, because it is no array formula');
    sheet.storeResult(cell, value ?? 0);
    return { value: value ?? 0, problem: describeOddities(evaluation) };
  }

  #readsChangedCell(home: Sheet, formula: string): boolean {
    return tokenize(formula).some(({ kind, text, sheet: sheetName, area }) => {
      if (kind === 'name')
        return this.#readsChangedCell(home, this.#workbook.findName(text, home) ?? '');
      if (!area) return false;
      const sheets = sheetName ? this.#workbook.findSheets(sheetName) : [home];
      return sheets.some((sheet) => this.#isRangeChanged(sheet, parseArea(area)));
    });
  }

  /** Each row of a running total reads one row more than the last, so only that is looked at. */
  #isRangeChanged(sheet: Sheet, area: Area): boolean {
    const { top, left, bottom, right } = this.#workbook.clip(area, sheet);
    const key = `${sheet.name}!${top}:${left}:${right}`;
    const known = this.#changedRanges.get(key);
    const isLonger = known !== undefined && known.bottom <= bottom;
    const rest = { top: isLonger ? known.bottom + 1 : top, left, bottom, right };
    const isChanged =
      (isLonger && known.isChanged) ||
      this.#map(sheet, rest, (cell) => cell?.isChanged).some((row) => row.includes(true));
    store(this.#changedRanges, key, { bottom, isChanged });
    return isChanged;
  }

  /** Maps the cells of an area, after bringing each up to date. */
  #map<Result>(sheet: Sheet, area: Area, read: (cell: Cell | undefined) => Result): Result[][] {
    const { top, left, bottom, right } = this.#workbook.clip(area, sheet);
    if ((bottom - top + 1) * (right - left + 1) > maxRangeCells)
      throw new Uncalculable('a range is too large');
    const columns = sequence(left, right);
    return sequence(top, bottom).map((row) =>
      columns.map((column) => {
        const cell = sheet.find(row, column);
        if (cell) this.#update(sheet, cell);
        return read(cell);
      }),
    );
  }

  #readValue(cell: Cell | undefined): Scalar {
    if (!cell) return null;
    if (this.#states.get(cell) === 'running')
      throw new Uncalculable('it is part of a circular reference');
    if (cell.value === undefined) throw new Uncalculable('it uses a cell that has no value');
    return cell.value;
  }

  #evaluate(expression: Expression, evaluation: Evaluation): Value {
    switch (expression.kind) {
      case 'constant':
        return expression.value;
      case 'array':
        return expression.rows.map((row) =>
          row.map((item) => this.#evaluate(item, evaluation) as Scalar),
        );
      case 'name': {
        const formula = this.#workbook.findName(expression.name, evaluation.sheet);
        if (!formula) throw new Uncalculable(`the name ${expression.name} is not defined`);
        return this.#evaluate(parseFormula(formula), evaluation);
      }
      case 'reference': {
        const cells = this.#readCells(expression, evaluation.sheet);
        if (expression.sheet?.includes(':'))
          throw new Uncalculable('it reads several sheets where one is expected');
        return expression.area.includes(':') ? cells : cells[0]![0]!;
      }
      case 'call':
        return this.#call(expression.name, expression.args, evaluation);
    }
  }

  #call(name: string, operands: Expression[], evaluation: Evaluation): Value {
    const [first] = operands;
    if ((name === 'ROW' || name === 'COLUMN') && !first) {
      return name === 'ROW' ? evaluation.cell.row : evaluation.cell.column;
    }
    if (name === 'NOW') return this.#now;
    if (name === 'TODAY') return Math.floor(this.#now);
    if (first?.kind === 'reference' && lineFunctions.has(name)) return this.#locate(name, first);
    // These evaluate their arguments as arrays in any formula.
    const scope = /^(?:SUMPRODUCT|LOOKUP|INDEX)$/.test(name) ? { ...evaluation } : evaluation;
    const readsCells = distinguishesCells(name);
    const args = operands.map((operand) => {
      if (!readsCells) return this.#evaluate(operand, scope);
      if (operand.kind === 'reference') return this.#readCells(operand, scope.sheet);
      const value = this.#evaluate(operand, scope);
      return mayReturnCells(operand) ? toGrid(value) : value;
    });
    if (/^(?:SUM|AVERAGE)(?:IFS?)?$/.test(name)) {
      // The others are conditions.
      const added = name.endsWith('IFS')
        ? [args[0]]
        : name.endsWith('IF')
          ? [args[2] ?? args[0]]
          : args;
      const [textNumber, ...others] = listTextNumbers(added);
      if (textNumber !== undefined) {
        const what =
          others.length > 0
            ? `texts such as "${textNumber}", which are no numbers`
            : `"${textNumber}", which is text and not a number`;
        evaluation.oddities.add(`leaves out ${what}`);
      }
    }
    if (name === 'SUM') {
      const currencies = operands.flatMap((operand) => this.#listCurrencies(operand, scope.sheet));
      if (currencies.length > 0)
        evaluation.oddities.add(
          `adds up ${currencies.join(' and ')}: give each currency a total of its own, with SUMIFS`,
        );
    }
    // Constants such as {1,2} are used as a whole in any formula.
    if (listElementwise(name, args).some((position) => mayReturnCells(operands[position]!)))
      evaluation.usesArrays = true;
    return callFunction(name, args);
  }

  /** Reads the cells of a reference. Those of several sheets are put below each other. */
  #readCells({ sheet: name, area }: Reference, home: Sheet): Grid {
    const sheets = name ? this.#workbook.findSheets(name) : [home];
    if (sheets.length === 0) throw new Uncalculable(`there is no sheet "${name}"`);
    const grids = sheets.map((sheet) =>
      remember(this.#grids, `${sheet.name}!${area}`, () =>
        this.#map(sheet, parseArea(area), (cell) => this.#readValue(cell)),
      ),
    );
    return grids.length === 1 ? grids[0]! : grids.flat();
  }

  /** Returns the codes in a column beside the cells of a reference, if there are several. */
  #listCurrencies(operand: Expression, home: Sheet): string[] {
    if (operand.kind !== 'reference') return [];
    const { top, left, bottom, right } = parseArea(operand.area);
    const [sheet] = operand.sheet ? this.#workbook.findSheets(operand.sheet) : [home];
    if (!sheet || left !== right || top === bottom) return [];
    for (let column = 1; column <= sheet.lastContentColumn; column++) {
      const codes = new Set<string>();
      for (let row = top; row <= Math.min(bottom, sheet.lastRow); row++) {
        const value = sheet.find(row, column)?.value ?? '';
        if (typeof value === 'string' && currencyCodes.has(value)) codes.add(value);
        // The first cell may be a header.
        else if (value !== '' && row > top) break;
      }
      if (codes.size > 1) return [...codes];
    }
    return [];
  }

  /** Returns the numbers of the rows or columns of a reference, or how many there are. */
  #locate(name: string, reference: Reference): Value {
    const { top, left, bottom, right } = parseArea(reference.area);
    if (name === 'ROWS') return bottom - top + 1;
    if (name === 'COLUMNS') return right - left + 1;
    const [first, last] = name === 'ROW' ? [top, bottom] : [left, right];
    if (first === last) return first;
    if (last - first >= maxRangeCells / 10) throw new Uncalculable('a range is too large');
    const numbers = sequence(first, last);
    return name === 'ROW' ? numbers.map((number) => [number]) : [numbers];
  }
}

function listTextNumbers(values: (Value | undefined)[]): string[] {
  return values.flatMap((value) => {
    // Excel does understand a text that stands in the formula itself.
    if (!Array.isArray(value)) return [];
    // The first cell may be a header, such as "2026". A code such as "01067" is meant to be text.
    return value
      .flat()
      .slice(1)
      .filter((cell) => typeof cell === 'string')
      .filter((cell) => /^\s*-?(?:0|[1-9][\d,]*)(?:\.\d+)?\s*$/.test(cell));
  });
}

function describeOddities({ oddities }: Evaluation): string | undefined {
  return oddities.size > 0 ? [...oddities].join(', and ') : undefined;
}

/** Returns whether the result may be a cell rather than a value. */
function mayReturnCells(operand: Expression): boolean {
  return (
    operand.kind === 'reference' ||
    operand.kind === 'name' ||
    (operand.kind === 'call' && /^(?:IF|IFS|SWITCH|CHOOSE|INDEX|XLOOKUP)$/.test(operand.name))
  );
}

/** Returns whether the formula reads cells that its text does not name by address. */
function hasHiddenReferences(formula: string): boolean {
  return tokenize(formula).some(
    ({ kind, text }) => kind === 'tableColumn' || /^(?:INDIRECT|OFFSET)\($/.test(text),
  );
}

function remember<Result>(cache: Map<string, Result>, key: string, compute: () => Result): Result {
  const result = cache.get(key) ?? compute();
  store(cache, key, result);
  return result;
}

function store<Result>(cache: Map<string, Result>, key: string, result: Result): void {
  // A running total reads a different range in every row, and keeping them all would exhaust the memory.
  if (cache.size >= maxCachedRanges) cache.clear();
  cache.set(key, result);
}
