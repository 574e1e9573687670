import { utils } from '@formulajs/formulajs';

/** The content of a cell. An empty cell is null, and a date is a number of days. */
export type Scalar = number | string | boolean | null | Error;
export type Grid = Scalar[][];
export type Value = Scalar | Grid;
/** A function of single values. It applies to each cell of a range. */
export type ScalarFunction = (...args: Scalar[]) => Scalar;

/** The function library recognises errors by identity, so these instances are used throughout. */
export const errors = utils.errors;

/** Thrown for a formula whose value is unknown here. It is stored without one rather than with a wrong one. */
export class Uncalculable extends Error {}

const millisecondsPerDay = 86_400_000;
const unixEpochSerial = 25_569;
const plainNumber = /^[-+]?(?:\d+(?:\.\d*)?|\.\d+)(?:e[-+]?\d+)?$/i;
const timeOfDay = /^(\d{1,4}):([0-5]\d)(?::([0-5]\d(?:\.\d+)?))?(?: ?([ap])m)?$/i;
const monthName = /\b(?:jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec)/i;

export function toError(code: string): Error {
  return Object.values<Error>(errors).find(({ message }) => message === code) ?? new Error(code);
}

export function toGrid(value: Value | undefined): Grid {
  return Array.isArray(value) ? value : [[value ?? null]];
}

export function serialToDate(serial: number): Date {
  return new Date(Math.round((serial - unixEpochSerial) * millisecondsPerDay));
}

/** Returns the serial number of the present moment on the user's clock. */
export function currentSerial(): number {
  const now = new Date();
  const milliseconds = now.getTime() - now.getTimezoneOffset() * 60_000;
  return milliseconds / millisecondsPerDay + unixEpochSerial;
}

/** Returns the serial number of a valid date such as "2026-03-31" or "2026-03-31 14:30". */
export function parseIsoDate(text: string): number | undefined {
  const [, day, time = '00:00'] =
    /^(\d{4}-\d\d-\d\d)(?:[T ](\d\d:\d\d(?::\d\d)?))?$/.exec(text) ?? [];
  const milliseconds = Date.parse(`${day}T${time}Z`);
  // JavaScript moves 30 February into March, and spreadsheets have no dates before 1900.
  if (!day || day < '1900-03' || !new Date(milliseconds || 0).toISOString().startsWith(day))
    return undefined;
  return milliseconds / millisecondsPerDay + unixEpochSerial;
}

/** Rounds to the 15 digits that spreadsheets show and compare. */
export function roundDigits(number: number): number {
  return Number(number.toPrecision(15));
}

/** Returns the part of a day that a text such as "17:00" or "5:30 PM" stands for. */
export function parseTime(text: string): number | undefined {
  const [, hours, minutes, seconds = 0, half] = timeOfDay.exec(text) ?? [];
  if (!hours || (half && (Number(hours) < 1 || Number(hours) > 12))) return undefined;
  const hour = half ? (Number(hours) % 12) + (/p/i.test(half) ? 12 : 0) : Number(hours);
  return (hour * 3600 + Number(minutes) * 60 + Number(seconds)) / 86_400;
}

/** Parses a number that is written with the given separators. Returns NaN if it is none. */
export function parseRegionalNumber(text: string, decimal: string, group: string): number {
  const [whole = '', ...fractions] = text.replace(/\s/g, '').split(decimal);
  const digits = [group ? whole.replaceAll(group, '') : whole, ...fractions].join('.');
  const [number = '', ...rest] = digits.split('%');
  const isNumber = plainNumber.test(number) && rest.every((part) => part === '');
  return isNumber ? Number(number) / 100 ** rest.length : NaN;
}

/** Converts a value as arithmetic does. Throws the error value if that fails. */
export function toNumber(value: Scalar): number {
  if (value instanceof Error) throw value;
  if (typeof value !== 'string') return Number(value);
  const text = value.trim();
  const number = parseRegionalNumber(text, '.', '');
  if (!Number.isNaN(number)) return number;
  const date = parseIsoDate(text) ?? parseTime(text);
  if (date !== undefined) return date;
  // Numbers with separators or currencies, and most ways to write dates.
  if (/\d/.test(text) && (!/\p{L}/u.test(text) || monthName.test(text)))
    throw new Uncalculable(`what number the text "${text.slice(0, 30)}" is depends on the region`);
  throw errors.value;
}

/** Converts a value to the condition that it stands for. */
export function toTruth(value: Scalar): boolean {
  if (typeof value !== 'string') return toNumber(value) !== 0;
  if (/^(?:true|false)$/i.test(value)) return /^t/i.test(value);
  throw errors.value;
}

export function toText(value: Scalar): string {
  if (value instanceof Error) throw value;
  if (typeof value === 'boolean') return value ? 'TRUE' : 'FALSE';
  return String(typeof value === 'number' ? roundDigits(value) : (value ?? ''));
}

/** Orders values as spreadsheets do: numbers, then texts regardless of case, then truth values. */
export function compare(left: Scalar, right: Scalar): number {
  const normalize = (value: Scalar, other: Scalar) => {
    if (value instanceof Error) throw value;
    if (value === null)
      return typeof other === 'string' ? '' : typeof other === 'boolean' ? false : 0;
    if (typeof value === 'number') return roundDigits(value);
    return typeof value === 'string' ? value.toLowerCase() : value;
  };
  const [a, b] = [normalize(left, right), normalize(right, left)];
  const rank = (value: unknown) => ['number', 'string', 'boolean'].indexOf(typeof value);
  return rank(a) - rank(b) || (a === b ? 0 : a < b ? -1 : 1);
}

export const comparisons: Record<string, (order: number) => boolean> = {
  '=': (order) => order === 0,
  '<>': (order) => order !== 0,
  '<': (order) => order < 0,
  '>': (order) => order > 0,
  '<=': (order) => order <= 0,
  '>=': (order) => order >= 0,
};
