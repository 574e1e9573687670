import { format } from 'numfmt';
import { roundHalfUp } from './math-functions.ts';
import {
  errors,
  parseRegionalNumber,
  roundDigits,
  type Scalar,
  type ScalarFunction,
  toNumber,
  toText as toAnyText,
  toTruth,
  Uncalculable,
} from './values.ts';
import { findPattern, parsePattern } from './wildcards.ts';

const maxTextLength = 32_767;

/** Converts a value to text. Programs differ in how they write very large and very small numbers. */
export function toText(value: Scalar | undefined): string {
  const text = toAnyText(value ?? null);
  if (typeof value === 'number' && (text.includes('e') || Math.abs(value) >= 1e15))
    throw new Uncalculable('it writes a very large or very small number as text');
  return text;
}

function toCount(value: Scalar | undefined, minimum: number): number {
  const count = Math.trunc(toNumber(value ?? 0));
  if (count < minimum) throw errors.value;
  return count;
}

function find(text: Scalar, start: Scalar | undefined, locate: (from: number) => number): number {
  const from = start === undefined ? 1 : toCount(start, 1);
  if (from > toText(text).length + 1) throw errors.value;
  const position = locate(from - 1);
  if (position < 0) throw errors.value;
  return position + 1;
}

function substitute(text: string, old: string, next: string, instance?: Scalar): string {
  if (!old) return text;
  if (instance === undefined) return text.replaceAll(old, () => next);
  let position = -1;
  for (let count = toCount(instance, 1); count > 0; count--) {
    position = text.indexOf(old, position < 0 ? 0 : position + old.length);
    if (position < 0) return text;
  }
  return text.slice(0, position) + next + text.slice(position + old.length);
}

function formatText(value: Scalar, pattern: string): string {
  if (typeof value === 'boolean') return toText(value);
  if (!pattern) return '';
  return format(pattern, toNumberIfPossible(value), { nbsp: false });
}

function toNumberIfPossible(value: Scalar): number | string {
  try {
    return toNumber(value);
  } catch (error) {
    if (error === errors.value && typeof value === 'string') return value;
    throw error;
  }
}

export const textFunctions: Record<string, ScalarFunction> = {
  '&': (a, b) => toText(a) + toText(b),
  // The first 128 codes are the same on every system, and the others only on Windows.
  CHAR: (code) => {
    const number = toCount(code, 1);
    if (number > 255) throw errors.value;
    if (number > 127) throw new Uncalculable('its character depends on the system');
    return String.fromCharCode(number);
  },
  CODE: (text) => {
    const code = toText(text).codePointAt(0);
    if (code === undefined) throw errors.value;
    if (code > 127) throw new Uncalculable('its code depends on the system');
    return code;
  },
  CLEAN: (text) =>
    Array.from(toText(text))
      .filter((character) => character >= ' ')
      .join(''),
  EXACT: (a, b) => toText(a) === toText(b),
  FIXED: (value, decimals = 2, hasNoGroups = false) => {
    const places = Math.trunc(toNumber(decimals));
    if (places > 100) throw errors.value;
    const whole = toTruth(hasNoGroups) ? '0' : '#,##0';
    const pattern = places > 0 ? `${whole}.${'0'.repeat(places)}` : whole;
    return format(pattern, roundHalfUp(toNumber(value), places));
  },
  FIND: (part, text, start) =>
    find(text, start, (from) => toText(text).indexOf(toText(part), from)),
  SEARCH: (part, text, start) =>
    find(text, start, (from) => findPattern(parsePattern(toText(part)), toText(text), from)),
  LEFT: (text, count = 1) => toText(text).slice(0, toCount(count, 0)),
  RIGHT: (text, count = 1) => {
    const characters = toText(text);
    return characters.slice(Math.max(characters.length - toCount(count, 0), 0));
  },
  MID: (text, start, count) => {
    const from = toCount(start, 1) - 1;
    return toText(text).slice(from, from + toCount(count, 0));
  },
  LEN: (text) => toText(text).length,
  LOWER: (text) => toText(text).toLowerCase(),
  // There is no capital ß in the usual spelling.
  UPPER: (text) => toText(text).replace(/[^ß]+/g, (part) => part.toUpperCase()),
  PROPER: (text) =>
    toText(text).replace(
      /\p{L}+/gu,
      (word) => word[0]!.toUpperCase() + word.slice(1).toLowerCase(),
    ),
  REPLACE: (text, start, count, next) => {
    const [characters, from] = [toText(text), toCount(start, 1) - 1];
    return characters.slice(0, from) + toText(next) + characters.slice(from + toCount(count, 0));
  },
  REPT: (text, times) => {
    const [characters, count] = [toText(text), toCount(times, 0)];
    if (characters.length * count > maxTextLength) throw errors.value;
    return characters.repeat(count);
  },
  SUBSTITUTE: (text, old, next, instance) =>
    substitute(toText(text), toText(old), toText(next), instance),
  T: (value) => (typeof value === 'string' ? value : ''),
  TEXT: (value, pattern) => formatText(value, toText(pattern)),
  TRIM: (text) => toText(text).replace(/ {2,}/g, ' ').replace(/^ | $/g, ''),
  UNICHAR: (code) => {
    const number = toCount(code, 1);
    if (number > 0x10_ff_ff) throw errors.value;
    return String.fromCodePoint(number);
  },
  UNICODE: (text) => toText(text).codePointAt(0) ?? errors.value,
  VALUE: (text) => toNumber(text),
  NUMBERVALUE: (text, decimal = '.', group = ',') =>
    roundDigits(parseRegionalNumber(toText(text), toText(decimal), toText(group))),
};

/** Joins the texts, which no cell could hold if they are too long. */
export function joinTexts(texts: Scalar[], separator = ''): string {
  const joined = texts.map(toText).join(separator);
  if (joined.length > maxTextLength) throw errors.value;
  return joined;
}
