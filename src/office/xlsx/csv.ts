import { Readable } from 'node:stream';
import ExcelJS from 'exceljs';
import { readInputFile } from '../common/files.ts';
import { cellAddress } from './address.ts';
import type { Entry } from './entry.ts';

interface Csv {
  rows: Entry[][];
  /** What the user should know about the numbers. */
  notes: string[];
}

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
/** A number with a currency, a sign behind it or an unusual form. Codes and dates are none. */
const numberLike =
  /^(?:\p{Sc}|[A-Z]{3}\b|[-+(\s])*(?!0\d)[.,]?\d[\d.,'’\s]*(?:\p{Sc}|[A-Z]{3}|[-+)])*$/u;
const dateLike = /^\d{1,4}\.\d{1,2}\.(?:\d{2,4})?$/;

/** Reads a CSV file as data: a field that looks like a formula stays text. */
export async function readCsv(file: string): Promise<Csv> {
  const text = decode(readInputFile(file));
  const [header = ''] = text.split('\n', 1);
  const [delimiter] = [',', ';', '\t'].sort(
    (a, b) => header.split(b).length - header.split(a).length,
  );
  const sheet = await new ExcelJS.Workbook().csv.read(Readable.from([text]), {
    map: (field: string) => field,
    parserOptions: { delimiter },
  });
  const fields = (sheet.getRows(1, sheet.rowCount) ?? []).map((row) =>
    Array.from({ length: row.cellCount }, (_, index) => row.getCell(index + 1).text),
  );
  return convertFields(fields, delimiter === ',' ? pointForm : commaForm, file);
}

/** Converts the numbers of each column. Banks and shops write them in the form of their country. */
function convertFields(fields: string[][], usualForm: RegExp, file: string): Csv {
  const [, ...data] = fields;
  const fileForm = findForm(data.flat());
  const width = fields.reduce((most, row) => Math.max(most, row.length), 0);
  const forms = Array.from({ length: width }, (_, column) => {
    const values = data.map((row) => row[column] ?? '');
    return findForm(values) ?? fileForm ?? usualForm;
  });
  const rows = fields.map((row) => row.map((field, column) => toEntry(field, forms[column]!)));
  const notes = forms.flatMap((form, column) => {
    const values = rows.slice(1).map((row) => row[column]);
    const describe = (index: number) =>
      `${file}: ${cellAddress(index + 2, column + 1)} is ${JSON.stringify(data[index]![column])}`;
    const guessed = data.findIndex((row) => ambiguousNumber.test(row[column] ?? ''));
    if (form === commaForm && !fileForm && guessed >= 0)
      return `${describe(guessed)} and was read as ${values[guessed]}. Check that with the user.`;
    const text = values.findIndex(isNumberLike);
    if (text < 0 || !values.some((value) => typeof value === 'number')) return [];
    return `${describe(text)}, which is text in a column of numbers. Totals leave it out: correct it if it is an amount.`;
  });
  return { rows, notes };
}

/** Returns the form that fits most fields. */
function findForm(fields: string[]): RegExp | undefined {
  const telling = fields.filter((field) => !ambiguousNumber.test(field));
  const [points, commas] = [pointForm, commaForm].map(
    (form) => telling.filter((field) => form.test(field)).length,
  );
  if (points === commas) return undefined;
  return points! > commas! ? pointForm : commaForm;
}

const countDigits = (text: string) => text.replace(/\D/g, '').length;

function isNumberLike(value: Entry | undefined): boolean {
  return (
    typeof value === 'string' &&
    numberLike.test(value.trim()) &&
    !dateLike.test(value) &&
    countDigits(value) <= maxDigits
  );
}

function toEntry(field: string, form: RegExp): Entry {
  const { whole, fraction, exponent = '', percent } = form.exec(field)?.groups ?? {};
  if (whole) {
    const number = whole.replace(/[^-\d]/g, '') + (fraction ? `.${fraction}` : '') + exponent;
    return percent ? `${number}%` : Number(number);
  }
  return /^['=]/.test(field) ? `'${field}` : field;
}

function decode(bytes: Buffer): string {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return new TextDecoder('utf-16le').decode(bytes);
  for (const encoding of ['utf-8', 'gb18030']) {
    const text = new TextDecoder(encoding).decode(bytes);
    // Accented Latin letters can decode as Chinese, but then they stand alone inside a word.
    if (!text.includes('\uFFFD') && (encoding === 'utf-8' || /\p{Script=Han}{2}/u.test(text)))
      return text;
  }
  return new TextDecoder('windows-1252').decode(bytes);
}
