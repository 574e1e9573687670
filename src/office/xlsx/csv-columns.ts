import { cellAddress, columnLetters } from './address.ts';
import type { Entry } from './entry.ts';
import { parseIsoDate } from './formulas/values.ts';

/**
 * Numbers with leading zeros or more than 15 digits are codes, which a number cell would corrupt. So are three groups
 * of three digits with blanks between them, as in phone numbers.
 */
const createPattern = (decimal: string, separators: string) =>
  new RegExp(
    String.raw`^(?!\d{3}(?: \d{3}){2,}$)` +
      String.raw`(?<whole>-?(?:0|[1-9]\d{0,14}|[1-9]\d{0,2}(?<separator>[${separators}])\d{3}(?:\k<separator>\d{3}){0,3}))` +
      String.raw`(?:${decimal}(?<fraction>\d+))?(?:(?<exponent>e[-+]\d{1,3})|(?<percent> ?%))?$`,
    'i',
  );
const pointForm = createPattern('\\.', ",'’\\s");
const commaForm = createPattern(',', ".'’\\s");
const maxDigits = 15;
/** This can be a thousand or a fraction. */
const ambiguousNumber = /^-?[1-9]\d{0,2}[.,]\d{3}$/;
const currencyNames = [
  String.raw`\p{Sc}`,
  ...Intl.supportedValuesOf('currency').map((code) => String.raw`\b${code}\b`),
  String.raw`kr\.?|zł|Kč|Ft|Fr\.|R\$|元`,
].join('|');
const currency = new RegExp(currencyNames, 'u');
/** A number with a currency, a sign behind it or an unusual form. Codes and dates are none. */
const numberLike = new RegExp(
  String.raw`^(?:${currencyNames}|[-−+(\s])*(?!0\d)[.,]?\d[\d.,'’\s]*(?:${currencyNames}|[-)])*$`,
  'u',
);
const date =
  /^(?<first>\d{1,4})(?<separator>[./-])(?<second>\d{1,2})\k<separator>(?<last>\d{4}|\d\d)(?:,? (?<hour>\d{1,2}):(?<minute>\d\d)(?::(?<seconds>\d\d))?(?: ?(?<half>[AP])M)?)?$/i;

interface Column {
  entries: Entry[];
  notes: string[];
}

/** Converts numbers and dates. Each file writes them in the form of its country, and some columns in another one. */
export function convertColumns(header: string[], data: string[][], isCommaSeparated: boolean) {
  const width = data.reduce((most, line) => Math.max(most, line.length), header.length);
  const fields = Array.from({ length: width }, (_, column) =>
    data.map((line) => line[column] ?? ''),
  );
  const fileForm = findForm(fields.flat());
  const usualForm = fileForm ?? (isCommaSeparated ? pointForm : commaForm);
  const order = findDateOrder(fields.flat());
  const columns = fields.map((values, column) => {
    const describe = (index: number) =>
      `${cellAddress(index + 2, column + 1)} is ${JSON.stringify(values[index])}`;
    const filled = values.filter(Boolean);
    return filled.filter((value) => date.test(value)).length * 2 > filled.length
      ? convertDates(values, order ?? (usualForm === pointForm ? 'month' : 'day'), !order, describe)
      : convertNumbers(values, findForm(values) ?? usualForm, !fileForm, describe, column);
  });
  return {
    columns: columns.map(({ entries }) => entries),
    notes: columns.flatMap(({ notes }) => notes),
  };
}

type Describe = (index: number) => string;

function convertNumbers(
  fields: string[],
  form: RegExp,
  isGuess: boolean,
  describe: Describe,
  column: number,
): Column {
  const filled = fields.filter(Boolean);
  const units = new Set(filled.filter(isNumberLike).map((field) => currency.exec(field)?.[0]));
  const [unit] = units;
  // A unit that every amount has is no part of the value. Several ones must not be added up.
  const plain = units.size === 1 ? fields.map((field) => removeUnit(field, unit)) : fields;
  const entries = plain.map((field, index) => toNumber(field, form) ?? escapeText(fields[index]!));
  const hasNumbers = entries.some((entry) => typeof entry === 'number');
  const guessed = plain.findIndex((field) => ambiguousNumber.test(field));
  const notes: string[] = [];
  if (unit && units.size === 1 && hasNumbers)
    notes.push(
      `Column ${columnLetters(column + 1)} is in ${unit}, which its number format should show.`,
    );
  if (form === commaForm && isGuess && guessed >= 0)
    notes.push(
      `${describe(guessed)} and was read as ${entries[guessed]}. Check that with the user.`,
    );
  const text = entries.findIndex((entry) => typeof entry === 'string' && isNumberLike(entry));
  if (text >= 0 && (hasNumbers || units.size > 1))
    notes.push(
      `${describe(text)}, which is text in a column of numbers. Totals leave it out: correct it if it is an amount.`,
    );
  return { entries, notes };
}

/** Removes the currency, and reads a minus sign behind the number or brackets around it. */
function removeUnit(field: string, unit = ''): string {
  if (!isNumberLike(field)) return field;
  const number = field.replace(unit, '').replace('−', '-').trim();
  const [, bracketed, signed] = /^\((.+)\)$|^([^-]+)-$/.exec(number) ?? [];
  const negative = bracketed ?? signed;
  return negative ? `-${negative.trim()}` : number.replace(/^-\s+/, '-');
}

/** Returns the form that fits most fields. */
function findForm(fields: string[]): RegExp | undefined {
  const telling = fields
    .filter((field) => !date.test(field))
    .map((field) => removeUnit(field, currency.exec(field)?.[0]))
    .filter((field) => !ambiguousNumber.test(field));
  const [points, commas] = [pointForm, commaForm].map(
    (form) => telling.filter((field) => form.test(field)).length,
  );
  if (points === commas) return undefined;
  return points! > commas! ? pointForm : commaForm;
}

function isNumberLike(field: string): boolean {
  return (
    numberLike.test(field) && !date.test(field) && field.replace(/\D/g, '').length <= maxDigits
  );
}

function toNumber(field: string, form: RegExp): Entry | undefined {
  const { whole, fraction, exponent = '', percent } = form.exec(field)?.groups ?? {};
  if (!whole) return undefined;
  const number = whole.replace(/[^-\d]/g, '') + (fraction ? `.${fraction}` : '') + exponent;
  return percent ? `${number}%` : Number(number);
}

/** Keeps a text from being entered as a formula. */
export function escapeText(text: string): string {
  return /^['=]/.test(text) ? `'${text}` : text;
}

type DateOrder = 'day' | 'month';

/** Returns what comes first in the file's dates, if a number above 12 or a point between them tells. */
function findDateOrder(fields: string[]): DateOrder | undefined {
  const dates = fields.map((field) => date.exec(field)?.groups ?? {});
  if (
    dates.some(
      ({ first, separator }) => separator === '.' || (Number(first) > 12 && first!.length < 3),
    )
  )
    return 'day';
  return dates.some(({ second }) => Number(second) > 12) ? 'month' : undefined;
}

function convertDates(
  fields: string[],
  order: DateOrder,
  isGuess: boolean,
  describe: Describe,
): Column {
  const dates = fields.map((field) => toIsoDate(field, order));
  const entries = fields.map((field, index) => dates[index] ?? escapeText(field));
  const text = fields.findIndex((field, index) => field && !dates[index]);
  const guessed = fields.findIndex((field, index) => dates[index] && !/^\d{4}/.test(field));
  return {
    entries,
    notes: [
      ...(isGuess && guessed >= 0
        ? [
            `${describe(guessed)} and was read as ${dates[guessed]}. Check the order of day and month with the user.`,
          ]
        : []),
      ...(text >= 0 ? [`${describe(text)}, which is text in a column of dates.`] : []),
    ],
  };
}

function toIsoDate(field: string, order: DateOrder): string | undefined {
  const parts = date.exec(field)?.groups;
  if (!parts) return undefined;
  const { first = '', second = '', last = '', hour, minute, seconds = '00', half } = parts;
  const [year, month, day] =
    first.length === 4
      ? [first, second, last]
      : order === 'day'
        ? [last, second, first]
        : [last, first, second];
  const century = Number(year) < 50 ? '20' : '19';
  const pad = (text: string | number) => String(text).padStart(2, '0');
  const hours = half ? (Number(hour) % 12) + (/p/i.test(half) ? 12 : 0) : Number(hour);
  const time = hour ? ` ${pad(hours)}:${minute}:${seconds}` : '';
  const iso = `${year.length === 4 ? year : century + year}-${pad(month)}-${pad(day)}${time}`;
  return parseIsoDate(iso) === undefined ? undefined : iso.replace(/ 00:00:00$/, '');
}
