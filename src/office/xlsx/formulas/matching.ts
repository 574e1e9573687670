// Lookups and conditional totals. The library's versions ignore wildcards and differ in their handling of case.
import {
  compare,
  comparisons,
  errors,
  type Grid,
  parseIsoDate,
  type Scalar,
  toGrid,
  toNumber,
  Uncalculable,
  type Value,
} from './values.ts';
import { matchesPattern, parsePattern } from './wildcards.ts';

type Test = (value: Scalar) => boolean;
type Total = (numbers: number[]) => Scalar;

/** A column of totals looks through the same long ranges in every row. */
const flattened = new WeakMap<Grid, Scalar[]>();

function flatten(value: Value | undefined): Scalar[] {
  if (!Array.isArray(value)) return [value ?? null];
  const known = flattened.get(value) ?? value.flat();
  flattened.set(value, known);
  return known;
}

const transpose = (grid: Grid): Grid =>
  (grid[0] ?? []).map((_, column) => grid.map((row) => row[column] ?? null));
const sum = (numbers: number[]) => numbers.reduce((a, b) => a + b, 0);
const average: Total = (numbers) =>
  numbers.length > 0 ? sum(numbers) / numbers.length : errors.div0;
const extreme =
  (pick: (a: number, b: number) => number): Total =>
  (numbers) =>
    numbers.length > 0 ? numbers.reduce((a, b) => pick(a, b)) : 0;

function single(value: Value | undefined): Scalar {
  const [first = null, ...more] = flatten(value);
  if (more.length > 0) throw new Uncalculable('it has a range where one value is expected');
  if (first instanceof Error) throw first;
  return first;
}

function equalTo(wanted: Scalar, hasWildcards = true): Test {
  if (typeof wanted !== 'string' || !hasWildcards || !/[*?~]/.test(wanted)) {
    return (value) =>
      typeof value === typeof wanted && value !== null && compare(value, wanted) === 0;
  }
  const pattern = parsePattern(wanted);
  return (value) => typeof value === 'string' && matchesPattern(pattern, value);
}

function parseCriterion(criterion: Scalar): Test {
  const text = typeof criterion === 'string' ? criterion : String(criterion ?? 0);
  const [, operator = '=', operand = ''] = /^(<>|<=|>=|[<>=])?([^]*)$/.exec(text)!;
  const number = parseIsoDate(operand) ?? (operand.trim() ? Number(operand) : NaN);
  const truth = /^(?:true|false)$/i.test(operand) ? /^t/i.test(operand) : undefined;
  const wanted = Number.isNaN(number) ? (truth ?? operand) : number;
  if (operator !== '=' && operator !== '<>') {
    return (value) =>
      typeof value === typeof wanted && comparisons[operator]!(compare(value, wanted));
  }
  const isEqual = equalTo(wanted);
  const isMatch: Test = (value) =>
    value instanceof Error
      ? value.message === operand.toUpperCase()
      : isEqual(value) || (value ?? '') === operand;
  return (value) => isMatch(value) === (operator === '=');
}

/** Returns, for each position, whether all pairs of a range and a criterion hold there. */
function select(pairs: Value[]): boolean[] {
  let selected = flatten(pairs[0]).map(() => true);
  for (let index = 0; index < pairs.length; index += 2) {
    const values = flatten(pairs[index]);
    if (values.length !== selected.length) throw errors.value;
    const test = parseCriterion(single(pairs[index + 1]));
    selected = selected.map((holds, position) => holds && test(values[position] ?? null));
  }
  return selected;
}

function totalWhere(total: Total) {
  return (range: Value, ...pairs: Value[]): Scalar => {
    const [values, selected] = [flatten(range), select(pairs)];
    if (values.length !== selected.length) throw new Uncalculable('its ranges differ in size');
    const chosen = values.filter((_, position) => selected[position]);
    return (
      chosen.find((value) => value instanceof Error) ??
      total(chosen.filter((value) => typeof value === 'number'))
    );
  };
}

const totalIf =
  (total: Total) =>
  (range: Value, criterion: Value, values = range) =>
    totalWhere(total)(values, range, criterion);

/** Finds an equal value for mode 0. Otherwise finds the last that is not above (1) or not below (-1) the key. */
function findPosition(key: Scalar, values: Scalar[], mode: number): number {
  const isCandidate: Test = (value) =>
    typeof value === typeof key && value !== null && compare(value, key) * mode <= 0;
  const position = mode === 0 ? values.findIndex(equalTo(key)) : values.findLastIndex(isCandidate);
  if (position < 0) throw errors.na;
  return position;
}

/** Looks in a sorted row or column. Values that are errors are skipped, which many formulas rely on. */
function LOOKUP(key: Value, table: Value, results?: Value): Scalar {
  const grid = toGrid(table);
  // A table is searched in its first line, and the result comes from its last.
  const lines = grid.length >= (grid[0]?.length ?? 0) ? transpose(grid) : grid;
  const position = findPosition(single(key), results ? flatten(table) : lines[0]!, 1);
  const value = (results ? flatten(results) : lines.at(-1)!)[position];
  return value === undefined ? errors.na : value;
}

function lookUp(key: Value, table: Value, column: Value, isSorted: Value = true): Scalar {
  const rows = toGrid(table);
  const keys = rows.map(([first = null]) => first);
  const value =
    rows[findPosition(single(key), keys, single(isSorted) ? 1 : 0)]![toNumber(single(column)) - 1];
  return value === undefined ? errors.ref : value;
}

function pickLine(grid: Grid, number: number): Grid {
  if (number === 0) return grid;
  const line = grid[Math.trunc(number) - 1];
  if (!line) throw errors.ref;
  return [line];
}

function INDEX(table: Value, row: Value, column?: Value): Grid {
  const grid = toGrid(table);
  const [first, second] = [toNumber(single(row)), toNumber(single(column))];
  if (column === undefined && grid.length === 1) return pickLine(transpose(grid), first);
  return transpose(pickLine(transpose(pickLine(grid, first)), second));
}

function XLOOKUP(
  key: Value,
  keys: Value,
  results: Value,
  fallback?: Value,
  ...modes: Value[]
): Value {
  if (toNumber(single(modes[0])) !== 0)
    throw new Uncalculable('XLOOKUP is calculated for exact matches only');
  const test = equalTo(single(key), false);
  const position =
    single(modes[1]) === -1 ? flatten(keys).findLastIndex(test) : flatten(keys).findIndex(test);
  if (position < 0) return fallback ?? errors.na;
  return toGrid(keys).length > 1
    ? INDEX(results, position + 1, 0)
    : INDEX(results, 0, position + 1);
}

const count = (...pairs: Value[]) => select(pairs).filter(Boolean).length;

export const matchingFunctions: Record<string, (...args: Value[]) => Value> = {
  COUNTIF: count,
  COUNTIFS: count,
  SUMIFS: totalWhere(sum),
  AVERAGEIFS: totalWhere(average),
  MAXIFS: totalWhere(extreme(Math.max)),
  MINIFS: totalWhere(extreme(Math.min)),
  SUMIF: totalIf(sum),
  AVERAGEIF: totalIf(average),
  MATCH: (key, values, mode = 1) =>
    findPosition(single(key), flatten(values), toNumber(single(mode))) + 1,
  VLOOKUP: lookUp,
  HLOOKUP: (key, table, row, isSorted) => lookUp(key, transpose(toGrid(table)), row, isSorted),
  INDEX,
  LOOKUP,
  ROWS: (table) => toGrid(table).length,
  COLUMNS: (table) => toGrid(table)[0]!.length,
  TRANSPOSE: (table) => transpose(toGrid(table)),
  XLOOKUP,
};
