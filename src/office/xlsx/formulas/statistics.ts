// Totals and statistics. In ranges they skip texts, truth values and empty cells.
import { presentValue } from './investment-functions.ts';
import {
  errors,
  roundDigits,
  type Scalar,
  toGrid,
  toNumber,
  toTruth,
  type Value,
} from './values.ts';

type ValueFunction = (...args: Value[]) => Value;
type Statistic = (numbers: number[]) => number;

/** Arguments that are no ranges have to be numbers. */
export function selectNumbers(args: Value[]): number[] {
  return args.flatMap((arg) => {
    if (!Array.isArray(arg)) return [toNumber(arg)];
    const cells = arg.flat();
    const error = cells.find((cell) => cell instanceof Error);
    if (error) throw error;
    return cells.filter((cell) => typeof cell === 'number');
  });
}

/** Counts texts as 0 and truth values as 0 or 1. */
function selectValues(args: Value[]): number[] {
  const convert = (cell: Scalar) => (typeof cell === 'string' ? 0 : toNumber(cell));
  return args.flatMap((arg) =>
    Array.isArray(arg)
      ? arg.flatMap((row) => row.filter((cell) => cell !== null).map(convert))
      : [toNumber(arg)],
  );
}

export function firstScalar(value: Value | undefined, fallback: Scalar = null): number {
  return toNumber(value === undefined ? fallback : (toGrid(value)[0]?.[0] ?? null));
}

const sum: Statistic = (numbers) => numbers.reduce((total, number) => total + number, 0);

function mean(numbers: number[]): number {
  if (numbers.length === 0) throw errors.div0;
  return sum(numbers) / numbers.length;
}

const squareDeviation: Statistic = (numbers) => {
  const center = mean(numbers);
  return numbers.reduce((total, number) => total + (number - center) ** 2, 0);
};

const variance =
  (missing: number): Statistic =>
  (numbers) => {
    if (numbers.length <= missing) throw errors.div0;
    return squareDeviation(numbers) / (numbers.length - missing);
  };

const ascending = (numbers: number[]) => numbers.toSorted((a, b) => a - b);

/** Returns the value at a position between 0 and the last index, in proportion to its neighbours. */
function interpolate(numbers: number[], position: number): number {
  const sorted = ascending(numbers);
  if (!(position >= 0 && position <= sorted.length - 1)) throw errors.num;
  const [low, high] = [sorted[Math.floor(position)]!, sorted[Math.ceil(position)]!];
  return low + (high - low) * (position - Math.floor(position));
}

const percentile = (numbers: number[], share: number) =>
  interpolate(numbers, share * (numbers.length - 1));

function exclusivePercentile(numbers: number[], share: number): number {
  return interpolate(numbers, share * (numbers.length + 1) - 1);
}

function mode(numbers: number[]): number {
  const counts = new Map<number, number>();
  for (const number of numbers) counts.set(number, (counts.get(number) ?? 0) + 1);
  let best: number | undefined;
  for (const [number, count] of counts) {
    if (count > (best === undefined ? 1 : counts.get(best)!)) best = number;
  }
  if (best === undefined) throw errors.na;
  return best;
}

/** Throws unless all numbers are above zero. */
function positive(numbers: number[]): number[] {
  if (numbers.length === 0 || numbers.some((number) => number <= 0)) throw errors.num;
  return numbers;
}

function divisor(a: number, b: number): number {
  return b === 0 ? a : divisor(b, a % b);
}

function wholeNumbers(numbers: number[]): number[] {
  if (numbers.some((number) => number < 0 || number > Number.MAX_SAFE_INTEGER)) throw errors.num;
  return numbers.map(Math.trunc);
}

const statistics: Record<string, Statistic> = {
  SUM: sum,
  SUMSQ: (numbers) => sum(numbers.map((number) => number ** 2)),
  PRODUCT: (numbers) => (numbers.length === 0 ? 0 : numbers.reduce((a, b) => a * b)),
  AVERAGE: mean,
  MIN: (numbers) => numbers.reduce((a, b) => Math.min(a, b), numbers[0] ?? 0),
  MAX: (numbers) => numbers.reduce((a, b) => Math.max(a, b), numbers[0] ?? 0),
  MEDIAN: (numbers) => percentile(numbers, 0.5),
  MODE: mode,
  GEOMEAN: (numbers) => Math.exp(mean(positive(numbers).map(Math.log))),
  HARMEAN: (numbers) => 1 / mean(positive(numbers).map((number) => 1 / number)),
  DEVSQ: squareDeviation,
  AVEDEV: (numbers) => {
    const center = mean(numbers);
    return mean(numbers.map((number) => Math.abs(number - center)));
  },
  'VAR.S': variance(1),
  'VAR.P': variance(0),
  'STDEV.S': (numbers) => Math.sqrt(variance(1)(numbers)),
  'STDEV.P': (numbers) => Math.sqrt(variance(0)(numbers)),
  GCD: (numbers) => wholeNumbers(numbers).reduce(divisor, 0),
  SKEW: skewness,
  LCM: (numbers) =>
    wholeNumbers(numbers).reduce((a, b) => (a && b ? (a / divisor(a, b)) * b : 0), 1),
};

function trimmedMean(numbers: number[], share: number): number {
  if (share < 0 || share >= 1) throw errors.num;
  const cut = Math.floor((numbers.length * share) / 2);
  return mean(ascending(numbers).slice(cut, numbers.length - cut));
}

function percentRank(numbers: number[], value: number, digits = 3): number {
  const sorted = ascending(numbers);
  const above = sorted.findIndex((number) => number >= value);
  if (above < 0 || value < sorted[0]!) throw errors.na;
  const [low, high] = [sorted[above - 1] ?? value, sorted[above]!];
  const position = high === value ? above : above - 1 + (value - low) / (high - low);
  if (digits < 1) throw errors.num;
  const scale = 10 ** Math.trunc(digits);
  return Math.floor(roundDigits((position / (sorted.length - 1)) * scale)) / scale;
}

const cube = (number: number) => number ** 3;

function skewness(numbers: number[]): number {
  const [count, center] = [numbers.length, mean(numbers)];
  const deviation = Math.sqrt(variance(1)(numbers));
  const total = sum(numbers.map((number) => cube(divide(number - center, deviation))));
  return divide(count * total, (count - 1) * (count - 2));
}

/** These take a range and a number. */
const positional: Record<
  string,
  (numbers: number[], parameter: number, digits?: number) => number
> = {
  SMALL: (numbers, place) => interpolate(numbers, Math.trunc(place) - 1),
  LARGE: (numbers, place) => interpolate(numbers, numbers.length - Math.trunc(place)),
  'PERCENTILE.INC': percentile,
  'PERCENTILE.EXC': exclusivePercentile,
  'QUARTILE.INC': (numbers, quarter) => percentile(numbers, Math.trunc(quarter) / 4),
  'QUARTILE.EXC': (numbers, quarter) => exclusivePercentile(numbers, Math.trunc(quarter) / 4),
  'PERCENTRANK.INC': percentRank,
  TRIMMEAN: trimmedMean,
};

function rank(number: Value, range: Value, order: Value | undefined, isAverage: boolean): number {
  const [value, numbers] = [firstScalar(number), selectNumbers([toGrid(range)])];
  const same = numbers.filter((each) => each === value).length;
  if (same === 0) throw errors.na;
  const isAscending = firstScalar(order) !== 0;
  const before = numbers.filter((each) => (isAscending ? each < value : each > value)).length;
  return before + 1 + (isAverage ? (same - 1) / 2 : 0);
}

/** What the statistics of two ranges are made of. */
interface Pairs {
  xs: number[];
  ys: number[];
  /** The sums of the products of the deviations. */
  xx: number;
  yy: number;
  xy: number;
}

/** Takes the positions where both ranges have a number. */
function pair(first: Value, second: Value): [number, number][] {
  const [ys, xs] = [toGrid(first).flat(), toGrid(second).flat()];
  if (ys.length !== xs.length) throw errors.na;
  const error = [...ys, ...xs].find((cell) => cell instanceof Error);
  if (error) throw error;
  return ys.flatMap((y, index) => {
    const x = xs[index];
    return typeof y === 'number' && typeof x === 'number'
      ? [[y, x] satisfies [number, number]]
      : [];
  });
}

function relate(first: Value, second: Value): Pairs {
  const pairs = pair(first, second);
  const [ys, xs] = [pairs.map(([y]) => y), pairs.map(([, x]) => x)];
  const [yMean, xMean] = [mean(ys), mean(xs)];
  const xy = sum(pairs.map(([y, x]) => (y - yMean) * (x - xMean)));
  return { xs, ys, xx: squareDeviation(xs), yy: squareDeviation(ys), xy };
}

function divide(dividend: number, by: number): number {
  if (by === 0) throw errors.div0;
  return dividend / by;
}

const correlate = ({ xx, yy, xy }: Pairs) => divide(xy, Math.sqrt(xx * yy));
const slope = ({ xx, xy }: Pairs) => divide(xy, xx);
const intercept = (pairs: Pairs) => mean(pairs.ys) - slope(pairs) * mean(pairs.xs);

const relations: Record<string, (pairs: Pairs) => number> = {
  CORREL: correlate,
  PEARSON: correlate,
  RSQ: (pairs) => correlate(pairs) ** 2,
  SLOPE: slope,
  INTERCEPT: intercept,
  STEYX: (pairs) =>
    Math.sqrt(divide(pairs.yy - pairs.xy * slope(pairs), Math.max(pairs.xs.length - 2, 0))),
  'COVARIANCE.P': ({ xs, xy }) => xy / xs.length,
  'COVARIANCE.S': ({ xs, xy }) => divide(xy, xs.length - 1),
};

const pairTotals: Record<string, (x: number, y: number) => number> = {
  SUMX2MY2: (x, y) => x ** 2 - y ** 2,
  SUMX2PY2: (x, y) => x ** 2 + y ** 2,
  SUMXMY2: (x, y) => (x - y) ** 2,
};

/** Multiplies the cells at each position. Everything but a number counts as 0. */
function sumProduct(...args: Value[]): number {
  const grids = args.map(toGrid);
  const [first] = grids;
  if (grids.some((grid) => grid.length !== first!.length || grid[0]?.length !== first![0]?.length))
    throw errors.value;
  const columns = grids.map((grid) => grid.flat());
  const error = columns.flat().find((cell) => cell instanceof Error);
  if (error) throw error;
  return sum(
    columns[0]!.map((_, index) =>
      columns.reduce((product, cells) => {
        const cell = cells[index];
        return typeof cell === 'number' ? product * cell : 0;
      }, 1),
    ),
  );
}

/** Lists the conditions among the arguments. Texts in ranges are none. */
function selectTruths(args: Value[]): boolean[] {
  const truths = args.flatMap((arg) =>
    Array.isArray(arg)
      ? arg
          .flat()
          .filter((cell) => cell !== null && typeof cell !== 'string')
          .map(toTruth)
      : [toTruth(arg)],
  );
  if (truths.length === 0) throw errors.value;
  return truths;
}

function isNumeric(arg: Scalar): boolean {
  try {
    return !Number.isNaN(toNumber(arg));
  } catch {
    return false;
  }
}

function mapValues<From, To>(
  entries: Record<string, From>,
  map: (value: From) => To,
): Record<string, To> {
  return Object.fromEntries(Object.entries(entries).map(([name, value]) => [name, map(value)]));
}

/** They tell a cell, whose text they skip, from a text that is given directly. */
export const rangeFunctions: Record<string, ValueFunction> = {
  NPV: (rate, ...values) =>
    presentValue(firstScalar(rate), selectNumbers(values)) / (1 + firstScalar(rate)),
  ...mapValues(
    statistics,
    (calculate): ValueFunction =>
      (...args) =>
        calculate(selectNumbers(args)),
  ),
  AVERAGEA: (...args) => mean(selectValues(args)),
  MAXA: (...args) => statistics.MAX!(selectValues(args)),
  MINA: (...args) => statistics.MIN!(selectValues(args)),
  AND: (...args) => selectTruths(args).every(Boolean),
  OR: (...args) => selectTruths(args).some(Boolean),
  XOR: (...args) => selectTruths(args).filter(Boolean).length % 2 === 1,
  COUNT: (...args) =>
    args.reduce<number>((count, arg) => {
      if (!Array.isArray(arg)) return count + (isNumeric(arg) ? 1 : 0);
      return count + arg.flat().filter((cell) => typeof cell === 'number').length;
    }, 0),
  COUNTA: (...args) =>
    args.reduce<number>(
      (count, arg) =>
        count +
        toGrid(arg)
          .flat()
          .filter((cell) => cell !== null).length,
      0,
    ),
};

export const statisticFunctions: Record<string, ValueFunction> = {
  ...mapValues(
    positional,
    (calculate): ValueFunction =>
      (range, parameter, digits) =>
        calculate(
          selectNumbers([toGrid(range)]),
          firstScalar(parameter),
          digits === undefined ? undefined : firstScalar(digits),
        ),
  ),
  ...mapValues(
    relations,
    (calculate): ValueFunction =>
      (ys, xs) =>
        calculate(relate(ys!, xs!)),
  ),
  ...mapValues(
    pairTotals,
    (calculate): ValueFunction =>
      (xs, ys) =>
        sum(pair(xs!, ys!).map(([x, y]) => calculate(x, y))),
  ),
  'FORECAST.LINEAR': (x, ys, xs) => {
    const pairs = relate(ys!, xs!);
    return intercept(pairs) + slope(pairs) * firstScalar(x);
  },
  'RANK.EQ': (number, range, order) => rank(number!, range!, order, false),
  'RANK.AVG': (number, range, order) => rank(number!, range!, order, true),
  COUNTBLANK: (range) =>
    toGrid(range)
      .flat()
      .filter((cell) => cell === null || cell === '').length,
  SUMPRODUCT: sumProduct,
};
