import * as library from '@formulajs/formulajs';
import { format } from 'numfmt';
import { matchingFunctions } from './matching.ts';
import {
  compare,
  comparisons,
  errors,
  type Scalar,
  toGrid,
  toNumber,
  toText,
  Uncalculable,
  type Value,
} from './values.ts';

type ScalarFunction = (...args: Scalar[]) => Scalar;

const names = (list: string) => new Set(list.split(/\s+/));
/** These skip texts and empty cells. The library would count texts that look like numbers. */
const totals = names(
  'SUM PRODUCT AVERAGE MIN MAX MEDIAN SUMSQ STDEV STDEV.S STDEV.P VAR VAR.S VAR.P',
);
/** The library fails for these beyond some 100,000 cells. */
const longTotals: Record<string, (numbers: readonly number[]) => Scalar> = {
  SUM: sum,
  AVERAGE: (numbers) => (numbers.length === 0 ? errors.div0 : sum(numbers) / numbers.length),
  MIN: (numbers) => numbers.reduce((a, b) => Math.min(a, b), numbers[0] ?? 0),
  MAX: (numbers) => numbers.reduce((a, b) => Math.max(a, b), numbers[0] ?? 0),
  COUNT: (numbers) => numbers.length,
};
/** These ignore everything but numbers in a range. The library would take empty cells for zeros. */
const statistics = names(
  `LARGE SMALL MODE MODE.SNGL RANK RANK.EQ RANK.AVG PERCENTILE PERCENTILE.INC PERCENTILE.EXC QUARTILE QUARTILE.INC
  QUARTILE.EXC`,
);
/** These library functions take single values, and so apply to each cell of a range. */
const elementwise = names(
  `ABS DATE DAY EDATE EOMONTH EXACT FIND INT ISBLANK ISERR ISERROR ISEVEN ISNA ISNUMBER ISODD ISTEXT LEFT LEN LOWER MID
  MOD MONTH NOT RIGHT ROUND ROUNDDOWN ROUNDUP SEARCH SQRT SUBSTITUTE TRIM UPPER VALUE WEEKDAY YEAR`,
);
/** These depend on where cells lie or whether they are hidden, which the library cannot know. */
const positional = names('SUBTOTAL AGGREGATE ROW COLUMN');
/** The library has these functions only under their current names. */
const currentNames: Record<string, string> = {
  RANK: 'RANK.EQ',
  STDEV: 'STDEV.S',
  VAR: 'VAR.S',
  MODE: 'MODE.SNGL',
  PERCENTILE: 'PERCENTILE.INC',
  QUARTILE: 'QUARTILE.INC',
  PERCENTRANK: 'PERCENTRANK.INC',
};
const passesErrors = /^(?:IS|COUNT|ERROR\.|CHOOSE$|IFS$|SWITCH$)/;

const arithmetic =
  (operate: (a: number, b: number) => Scalar): ScalarFunction =>
  (a, b) =>
    operate(toNumber(a), toNumber(b));

const scalarFunctions: Record<string, ScalarFunction> = {
  '+': arithmetic((a, b) => a + b),
  '-': arithmetic((a, b) => a - b),
  '*': arithmetic((a, b) => a * b),
  '/': arithmetic((a, b) => (b === 0 ? errors.div0 : a / b)),
  '^': arithmetic((a, b) => a ** b),
  '&': (a, b) => toText(a) + toText(b),
  ...Object.fromEntries(
    Object.entries(comparisons).map(([symbol, holds]) => [
      symbol,
      (a: Scalar, b: Scalar) => holds(compare(a, b)),
    ]),
  ),
  IF: (condition, yes, no = false) => (toNumber(condition) ? yes : no),
  IFERROR: (value, fallback) => (value instanceof Error ? fallback : value),
  IFNA: (value, fallback) => (value === errors.na ? fallback : value),
  TEXT: (value, pattern) =>
    value instanceof Error ? value : format(toText(pattern), value ?? 0, { nbsp: false }),
};

/** Returns whether the function applies to each cell when it is given a range. */
export function isElementwise(name: string): boolean {
  return name in scalarFunctions || elementwise.has(name);
}

/** Calls a spreadsheet function or operator. Throws `Uncalculable` for one that is not known. */
export function callFunction(name: string, args: Value[]): Value {
  if (!isElementwise(name) || !args.some(Array.isArray)) return callOnce(name, args);
  const grids = args.map(toGrid);
  const height = Math.max(...grids.map((grid) => grid.length));
  const width = Math.max(...grids.map((grid) => grid[0]?.length ?? 0));
  // A single row or column repeats, so that it combines with a larger range.
  const pick = <Item>(line: Item[], index: number) => line[line.length === 1 ? 0 : index];
  return Array.from({ length: height }, (_, row) =>
    Array.from({ length: width }, (_, column) => {
      const cells = grids.map((grid) => pick(pick(grid, row) ?? [], column));
      return cells.every((cell) => cell !== undefined)
        ? (callOnce(name, cells) as Scalar)
        : errors.na;
    }),
  );
}

function callOnce(name: string, args: Value[]): Value {
  try {
    const own = scalarFunctions[name] ?? matchingFunctions[name];
    const result = own ? own(...(args as Scalar[])) : callLibrary(name, args);
    if (typeof result === 'number' && !Number.isFinite(result)) return errors.num;
    return Array.isArray(result) && result.flat().length === 1 ? result.flat()[0]! : result;
  } catch (error) {
    // Conversions throw the spreadsheet's error values.
    if (error instanceof Error && error.message.startsWith('#')) return error;
    throw error;
  }
}

function callLibrary(name: string, args: Value[]): Value {
  const implementation = (currentNames[name] ?? name)
    .split('.')
    .reduce<unknown>(
      (owner, key) => (owner as Record<string, unknown> | undefined)?.[key],
      library,
    );
  if (typeof implementation !== 'function' || positional.has(name)) {
    throw new Uncalculable(`${name} is not calculated here`);
  }
  const cells = args.flat(2);
  const error = cells.find((cell) => cell instanceof Error);
  if (error && !passesErrors.test(name)) return error;
  if (longTotals[name]) return longTotals[name](selectNumbers(cells));
  library.utils.date.useSerial();
  const result: unknown = implementation(...prepare(name, args, cells));
  if (result === undefined) throw new Uncalculable(`${name} gave no result`);
  return (result instanceof Date ? library.utils.date.dateToSerial(result) : result) as Value;
}

function prepare(name: string, args: Value[], cells: Scalar[]): unknown[] {
  if (totals.has(name)) return [selectNumbers(cells)];
  if (statistics.has(name)) {
    return args.map((arg) => (Array.isArray(arg) ? selectNumbers(arg.flat()) : arg));
  }
  // The library would take minutes to count a long column, but not a list.
  return name === 'COUNTA' || name === 'COUNTBLANK' ? [cells] : args;
}

function selectNumbers(cells: readonly Scalar[]): number[] {
  return cells.filter((cell) => typeof cell === 'number');
}

function sum(numbers: readonly number[]): number {
  return numbers.reduce((total, number) => total + number, 0);
}
