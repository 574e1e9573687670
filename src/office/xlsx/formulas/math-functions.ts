import { errors, roundDigits, type Scalar, type ScalarFunction, toNumber } from './values.ts';

type MathFunction = (...numbers: number[]) => number;

/** Moves the decimal point without the errors of a multiplication. */
function shiftPoint(number: number, places: number): number {
  const [digits, exponent = '0'] = String(number).split('e');
  return Number(`${digits}e${Number(exponent) + places}`);
}

/** Rounds the digits that a spreadsheet shows, so that 4.35 * 100 counts as 435. */
const rounding =
  (round: (number: number) => number): MathFunction =>
  (number, digits = 0) => {
    const places = Math.trunc(digits);
    const rounded = round(shiftPoint(roundDigits(Math.abs(number!)), places));
    return Math.sign(number!) * shiftPoint(rounded, -places) || 0;
  };

export const roundHalfUp = rounding(Math.round);
const truncate = rounding(Math.floor);

function toMultiple(number: number, step: number, round: (number: number) => number): number {
  return step === 0 ? 0 : roundDigits(round(roundDigits(number / step)) * step);
}

const multipleAwayFromZero =
  (parity: number): MathFunction =>
  (number) =>
    (number! < 0 ? -1 : 1) * (Math.ceil((Math.abs(number!) - parity) / 2) * 2 + parity);

function ceiling(number: number, step = 1): number {
  if (number > 0 && step < 0) throw errors.num;
  return toMultiple(number, step, Math.ceil);
}

function floor(number: number, step = 1): number {
  if (number > 0 && step < 0) throw errors.num;
  if (step === 0 && number !== 0) throw errors.div0;
  return toMultiple(number, step, Math.floor);
}

/** Rounds negative numbers in the other direction if `isMirrored` is not 0. */
const roundToStep =
  (round: (number: number) => number): MathFunction =>
  (number, step = 1, isMirrored = 0) =>
    isMirrored && number! < 0
      ? -toMultiple(-number!, Math.abs(step), round)
      : toMultiple(number!, Math.abs(step), round);

/** Of larger numbers, too few digits are left for the remainder. */
const maxQuotient = 1e12;

function modulo(number: number, by: number): number {
  if (by === 0) throw errors.div0;
  const quotient = Math.floor(roundDigits(number / by));
  if (Math.abs(quotient) > maxQuotient) throw errors.num;
  return roundDigits(number - by * quotient);
}

function power(base: number, exponent: number): number {
  if (base === 0 && exponent === 0) throw errors.num;
  if (base === 0 && exponent < 0) throw errors.div0;
  return base ** exponent;
}

function combine(total: number, chosen: number): number {
  const [all, some] = [Math.trunc(total), Math.trunc(chosen)];
  if (some < 0 || all < some) throw errors.num;
  let count = 1;
  for (let index = 1; index <= Math.min(some, all - some) && count < Infinity; index++)
    count = (count * (all - index + 1)) / index;
  return Math.round(count);
}

function permute(total: number, chosen: number): number {
  const [all, some] = [Math.trunc(total), Math.trunc(chosen)];
  if (some < 0 || all < some) throw errors.num;
  let count = 1;
  for (let index = 0; index < some && count < Infinity; index++) count *= all - index;
  return count;
}

const divideOrFail = (a: number, b: number) => {
  if (b === 0) throw errors.div0;
  return a / b;
};

const randomBetween = (low: number, high: number) =>
  Math.ceil(low) + Math.floor(Math.random() * (Math.floor(high) - Math.ceil(low) + 1));

const numericFunctions: Record<string, MathFunction> = {
  '+': (a, b) => a! + b!,
  '-': (a, b) => a! - b!,
  '*': (a, b) => a! * b!,
  '/': (a, b) => divideOrFail(a!, b!),
  '^': (a, b) => power(a!, b!),
  ABS: (number) => Math.abs(number!),
  ACOS: (number) => Math.acos(number!),
  ASIN: (number) => Math.asin(number!),
  ATAN: (number) => Math.atan(number!),
  ATAN2: (x, y) => (x === 0 && y === 0 ? divideOrFail(1, 0) : Math.atan2(y!, x!)),
  CEILING: (number, step) => ceiling(number!, step),
  'CEILING.MATH': roundToStep(Math.ceil),
  COMBIN: (total, chosen) => combine(total!, chosen!),
  COS: (angle) => Math.cos(angle!),
  COSH: (number) => Math.cosh(number!),
  DEGREES: (angle) => (angle! * 180) / Math.PI,
  EVEN: multipleAwayFromZero(0),
  EXP: (number) => Math.exp(number!),
  FACT: (number) => permute(number!, number!),
  FLOOR: (number, step) => floor(number!, step),
  'FLOOR.MATH': roundToStep(Math.floor),
  INT: (number) => Math.floor(roundDigits(number!)),
  LN: (number) => Math.log(number!),
  LOG: (number, base = 10) => {
    if (base <= 0) throw errors.num;
    return base === 10 ? Math.log10(number!) : divideOrFail(Math.log(number!), Math.log(base));
  },
  LOG10: (number) => Math.log10(number!),
  MOD: (number, by) => modulo(number!, by!),
  MROUND: (number, step) => {
    if (number! * step! < 0) throw errors.num;
    return step === 0 ? 0 : roundDigits(Math.round(number! / step!) * step!);
  },
  ODD: multipleAwayFromZero(1),
  PERMUT: (total, chosen) => permute(total!, chosen!),
  PI: () => Math.PI,
  POWER: (base, exponent) => power(base!, exponent!),
  QUOTIENT: (a, b) => Math.trunc(divideOrFail(a!, b!)),
  RADIANS: (angle) => (angle! * Math.PI) / 180,
  RAND: () => Math.random(),
  RANDBETWEEN: (low, high) => randomBetween(low!, high!),
  ROUND: roundHalfUp,
  ROUNDDOWN: truncate,
  ROUNDUP: rounding(Math.ceil),
  SIGN: (number) => Math.sign(number!),
  SIN: (angle) => Math.sin(angle!),
  SINH: (number) => Math.sinh(number!),
  SQRT: (number) => Math.sqrt(number!),
  STANDARDIZE: (number, mean, deviation) => {
    if (deviation! <= 0) throw errors.num;
    return (number! - mean!) / deviation!;
  },
  TAN: (angle) => Math.tan(angle!),
  TANH: (number) => Math.tanh(number!),
  TRUNC: truncate,
};

export const mathFunctions: Record<string, ScalarFunction> = Object.fromEntries(
  Object.entries(numericFunctions).map(([name, calculate]) => [
    name,
    (...args: Scalar[]) => calculate(...args.map(toNumber)),
  ]),
);
