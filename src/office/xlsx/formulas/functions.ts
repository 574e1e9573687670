import * as library from '@formulajs/formulajs';
import { dateFunctions, workdayFunctions } from './date-functions.ts';
import { investmentFunctions } from './investment-functions.ts';
import { matchingFunctions } from './matching.ts';
import { mathFunctions } from './math-functions.ts';
import { rangeFunctions, statisticFunctions } from './statistics.ts';
import { joinTexts, textFunctions } from './text-functions.ts';
import {
  compare,
  comparisons,
  errors,
  type Scalar,
  type ScalarFunction,
  toGrid,
  toNumber,
  toTruth,
  Uncalculable,
  type Value,
} from './values.ts';

const isShare = (number: number) => number > 0 && number < 1;
const isPeriod = (number: number, count: number) =>
  Number.isInteger(number) && number >= 1 && number <= Math.min(count, maxPeriods);
/** The library counts them one by one. */
const maxPeriods = 10_000;

/**
 * The functions of the library that give what LibreOffice gives, with the arguments for which they do so. Many others
 * do not: add a function here together with its cases in `test/formula-cases.ts`.
 */
const libraryFunctions: Record<string, (...numbers: number[]) => boolean> = {
  CUMIPMT: (_rate, count, _value, first, last) =>
    isPeriod(first!, count!) && isPeriod(last!, count!),
  CUMPRINC: (_rate, count, _value, first, last) =>
    isPeriod(first!, count!) && isPeriod(last!, count!),
  DDB: (cost, salvage, life, period) => salvage! <= cost! && isPeriod(period!, life!),
  EFFECT: () => true,
  FV: () => true,
  IPMT: (_rate, period, count) => isPeriod(period!, count!),
  ISPMT: () => true,
  NOMINAL: () => true,
  'NORM.DIST': () => true,
  'NORM.INV': (share, _mean, deviation) => isShare(share!) && deviation! > 0,
  'NORM.S.DIST': () => true,
  'NORM.S.INV': (share) => isShare(share!),
  NPER: () => true,
  PDURATION: () => true,
  PMT: () => true,
  PPMT: (_rate, period, count) => isPeriod(period!, count!),
  PV: () => true,
  RRI: () => true,
  SLN: () => true,
  SYD: (_cost, _salvage, life, period) => isPeriod(period!, life!),
};

/** Functions that have had another name. */
const currentNames: Record<string, string> = {
  COVAR: 'COVARIANCE.P',
  FORECAST: 'FORECAST.LINEAR',
  'MODE.SNGL': 'MODE',
  NORMDIST: 'NORM.DIST',
  NORMINV: 'NORM.INV',
  NORMSINV: 'NORM.S.INV',
  PERCENTILE: 'PERCENTILE.INC',
  PERCENTRANK: 'PERCENTRANK.INC',
  QUARTILE: 'QUARTILE.INC',
  RANK: 'RANK.EQ',
  STDEV: 'STDEV.S',
  STDEVP: 'STDEV.P',
  VAR: 'VAR.S',
  VARP: 'VAR.P',
};

const isEven = (value: Scalar | undefined) => Math.trunc(toNumber(value ?? null)) % 2 === 0;

function chooseByCondition(...args: Scalar[]): Scalar {
  for (let index = 0; index < args.length; index += 2) {
    if (toTruth(args[index]!)) return args[index + 1] ?? 0;
  }
  return errors.na;
}

function chooseByValue(value: Scalar, ...args: Scalar[]): Scalar {
  if (value instanceof Error) return value;
  let index = 0;
  for (; index + 1 < args.length; index += 2) {
    if (compare(value, args[index]!) === 0) return args[index + 1]!;
  }
  return index < args.length ? args[index]! : errors.na;
}

const errorNumbers = [
  errors.nil,
  errors.div0,
  errors.value,
  errors.ref,
  errors.name,
  errors.num,
  errors.na,
];

const scalarFunctions: Record<string, ScalarFunction> = {
  ...mathFunctions,
  ...textFunctions,
  ...dateFunctions,
  ...Object.fromEntries(
    Object.entries(comparisons).map(([symbol, holds]) => [
      symbol,
      (a: Scalar, b: Scalar) => holds(compare(a, b)),
    ]),
  ),
  ...Object.fromEntries(
    Object.keys(libraryFunctions).map((name) => [
      name,
      (...args: Scalar[]) => callLibrary(name, args.map(toNumber)),
    ]),
  ),
  NORMSDIST: (value) => callLibrary('NORM.S.DIST', [toNumber(value), 1]),
  CONCATENATE: (...texts) => joinTexts(texts),
  HYPERLINK: (address, text = address) => text,
  IF: (condition, yes = true, no = false) => (toTruth(condition) ? yes : no),
  IFERROR: (value, fallback) => (value instanceof Error ? fallback : value),
  IFNA: (value, fallback) => (value === errors.na ? fallback : value),
  IFS: chooseByCondition,
  SWITCH: chooseByValue,
  NOT: (value) => !toTruth(value),
  TRUE: () => true,
  FALSE: () => false,
  NA: () => errors.na,
  N: (value) => (typeof value === 'string' ? 0 : toNumber(value)),
  'ERROR.TYPE': (value) => errorNumbers.indexOf(value as Error) + 1 || errors.na,
  ISBLANK: (value) => value === null,
  ISERR: (value) => value instanceof Error && value !== errors.na,
  ISERROR: (value) => value instanceof Error,
  ISEVEN: isEven,
  ISLOGICAL: (value) => typeof value === 'boolean',
  ISNA: (value) => value === errors.na,
  ISNONTEXT: (value) => typeof value !== 'string',
  ISNUMBER: (value) => typeof value === 'number',
  ISODD: (value) => !isEven(value),
  ISTEXT: (value) => typeof value === 'string',
};

function choose(index: Value, ...values: Value[]): Value {
  const position = Math.trunc(toNumber(toGrid(index)[0]![0]!));
  const value = position >= 1 ? values[position - 1] : undefined;
  if (value === undefined) throw errors.value;
  return value;
}

function textJoin(separator: Value, skipsEmpty: Value, ...texts: Value[]): string {
  const cells = texts.flatMap((text) => toGrid(text).flat());
  const isKept = (cell: Scalar) => !toTruth(toGrid(skipsEmpty)[0]![0]!) || (cell ?? '') !== '';
  return joinTexts(cells.filter(isKept), joinTexts(toGrid(separator).flat()));
}

const valueFunctions: Record<string, (...args: Value[]) => Value> = {
  ...matchingFunctions,
  ...rangeFunctions,
  ...statisticFunctions,
  ...workdayFunctions,
  ...investmentFunctions,
  CHOOSE: choose,
  CONCAT: (...texts) => joinTexts(texts.flatMap((text) => toGrid(text).flat())),
  TEXTJOIN: textJoin,
};

/** The arguments that are single values: the first of them, and how many places later the next one stands. */
const singleArguments: Record<string, [first: number, step: number]> = {
  COUNTIF: [1, 2],
  COUNTIFS: [1, 2],
  SUMIF: [1, 9],
  AVERAGEIF: [1, 9],
  SUMIFS: [2, 2],
  AVERAGEIFS: [2, 2],
  MAXIFS: [2, 2],
  MINIFS: [2, 2],
  MATCH: [0, 9],
  VLOOKUP: [0, 9],
  HLOOKUP: [0, 9],
  LOOKUP: [0, 9],
  'RANK.EQ': [0, 9],
  'RANK.AVG': [0, 9],
  LARGE: [1, 9],
  SMALL: [1, 9],
  'PERCENTILE.INC': [1, 9],
  'QUARTILE.INC': [1, 9],
};
/** More comparisons would take minutes. */
const maxComparisons = 100_000_000;

const currentName = (name: string) => currentNames[name] ?? name;

/** Returns the positions of the ranges for which the function gives a result for each cell. */
export function listElementwise(name: string, args: Value[]): number[] {
  const current = currentName(name);
  const [first, step] = Object.hasOwn(scalarFunctions, current)
    ? [0, 1]
    : (singleArguments[current] ?? [Infinity, 1]);
  return args.flatMap((arg, index) =>
    Array.isArray(arg) && index >= first && (index - first) % step === 0 ? [index] : [],
  );
}

/** Returns whether the function treats a cell differently from a value that is written into the formula. */
export function distinguishesCells(name: string): boolean {
  return Object.hasOwn(rangeFunctions, currentName(name));
}

/** Calls a spreadsheet function or operator. Throws `Uncalculable` for one that is not known. */
export function callFunction(name: string, args: Value[]): Value {
  const positions = listElementwise(name, args);
  if (positions.length === 0) return callOnce(name, args);
  const grids = positions.map((position) => toGrid(args[position]));
  const height = Math.max(...grids.map((grid) => grid.length));
  const width = Math.max(...grids.map((grid) => grid[0]?.length ?? 0));
  const others = args.filter((_, index) => !positions.includes(index)).map(toGrid);
  const cells = others.reduce((most, grid) => Math.max(most, grid.length * grid[0]!.length), 1);
  if (height * width * cells > maxComparisons) throw new Uncalculable('it compares too many cells');
  // A single row or column repeats, so that it combines with a larger range.
  const pick = <Item>(line: Item[], index: number) => line[line.length === 1 ? 0 : index];
  return Array.from({ length: height }, (_, row) =>
    Array.from({ length: width }, (_unused, column) => {
      const single = [...args];
      for (const [index, position] of positions.entries()) {
        const cell = pick(pick(grids[index]!, row) ?? [], column);
        if (cell === undefined) return errors.na;
        single[position] = cell;
      }
      const result = callOnce(name, single);
      return Array.isArray(result) ? errors.value : result;
    }),
  );
}

function callOnce(name: string, args: Value[]): Value {
  const current = currentName(name);
  try {
    const result = Object.hasOwn(scalarFunctions, current)
      ? scalarFunctions[current]!(...(args as Scalar[]))
      : callWithRanges(current, args);
    if (typeof result === 'number' && !Number.isFinite(result)) return errors.num;
    return Array.isArray(result) && result.flat().length === 1 ? result.flat()[0]! : result;
  } catch (error) {
    // Conversions throw the spreadsheet's error values.
    if (error instanceof Error && error.message.startsWith('#')) return error;
    throw error;
  }
}

function callWithRanges(name: string, args: Value[]): Value {
  if (!Object.hasOwn(valueFunctions, name))
    throw new Uncalculable(`${name} is not calculated here`);
  return valueFunctions[name]!(...args);
}

function callLibrary(name: string, args: number[]): Scalar {
  if (!libraryFunctions[name]!(...args))
    throw new Uncalculable(`${name} is not calculated for such arguments`);
  const implementation = name
    .split('.')
    .reduce<unknown>((owner, key) => (owner as Record<string, unknown>)[key], library);
  const result: unknown = (implementation as (...numbers: number[]) => unknown)(...args);
  if (typeof result === 'number' || result instanceof Error) return result;
  throw new Uncalculable(`${name} gave no result`);
}
