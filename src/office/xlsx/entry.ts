import * as z from 'zod';
import { cutText } from '#shared/cut-text.ts';
import { errorMessage } from '#shared/errors.ts';
import { InputError } from '../common/input-error.ts';
import { parseFormula } from './formulas/syntax.ts';
import { type Token, tokenize } from './formulas/tokens.ts';
import { parseIsoDate } from './formulas/values.ts';

/** What a user would type into a cell. */
export const entrySchema = z.union([z.string().max(32_767), z.number(), z.boolean(), z.null()]);
export type Entry = z.infer<typeof entrySchema>;

export const sheetNameSchema = z
  .string()
  .regex(/^(?!')[^]+(?<!')$/, 'A sheet needs a name, which has no apostrophe at its ends.');

const maxSheetName = 31;

/** Returns the name as Excel accepts it. Of a long one, the end stays, which often tells it from others: "Sales…2026". */
export function toSheetName(name: string): string {
  const valid = name.replaceAll(/[\\/?*[\]:]/g, '-');
  if (valid.length <= maxSheetName) return valid;
  const lastWord = valid.split(/\s/).at(-1)!;
  const end = lastWord.length <= 12 ? lastWord : Array.from(lastWord).slice(-6).join('');
  const room = maxSheetName - 1 - end.length;
  const words = valid.slice(0, room + 1).replace(/\s\S*$/, '');
  const start = cutText(words, room).replace(/(?<![^\p{L}\p{N})])[^\p{L}\p{N})]+$/u, '');
  return `${start}…${end}`;
}

/** Says what a sheet is called, if that is not the wanted name. */
export const describeSheetName = (name: string): string[] =>
  toSheetName(name) === name
    ? []
    : [
        `The sheet "${name}" is called "${toSheetName(name)}", because Excel allows no \\ / ? * [ ] : and ${maxSheetName} characters.`,
      ];

type Content = { formula: string } | { value: Entry; format?: string; isDate?: boolean };

/** Interprets "=…" as a formula, an ISO date and "5%" as numbers, and "'…" as literal text. */
export function interpret(entry: Entry): Content {
  // Without a format, Excel shows a long order number as 2.03E+11.
  if (Number.isInteger(entry) && Math.abs(Number(entry)) >= 1e11)
    return { value: entry, format: '0' };
  if (typeof entry !== 'string') return { value: entry };
  if (entry.startsWith("'")) return { value: entry.slice(1) };
  if (/^=./.test(entry)) return { formula: checkFormula(entry.slice(1)) };
  const percentage = /^(-?\d+(\.\d+)?) ?%$/.exec(entry);
  if (percentage)
    return { value: Number(`${percentage[1]}e-2`), format: percentage[2] ? '0.0%' : '0%' };
  const isoDate = entry.replace(/^(\d\d?)\.(\d\d?)\.(\d{4})$/, toIsoDate);
  const serial = parseIsoDate(isoDate);
  if (serial === undefined) return { value: entry || null };
  const day = isoDate === entry ? 'yyyy-mm-dd' : 'dd.mm.yyyy';
  return { value: serial, isDate: true, format: entry.includes(':') ? `${day} hh:mm` : day };
}

const amount = /^(-?)([$£€¥]?) ?(\d{1,3}(?:[.,]\d{3})+|\d{1,12})(?:[.,](\d\d))? ?([$£€¥元]?)$/;

/** Reads an amount with its currency, such as "£90" or "1.250,50 €", in which a point and a comma have one meaning. */
export function readAmount(
  entry: Entry,
): { value: number; format: string; symbol: string } | undefined {
  const [, minus, before, whole = '', cents, after] = amount.exec(String(entry)) ?? [];
  if (!before === !after) return undefined;
  const digits = cents ? '#,##0.00' : '#,##0';
  return {
    value: Number(`${minus}${whole.replace(/\D/g, '')}.${cents ?? 0}`),
    format: before ? `"${before}"${digits}` : `${digits} "${after}"`,
    symbol: before || after!,
  };
}

/** Returns a part of a formula with the name that its sheet has got. */
function useSheetName({ text, sheet, area }: Token): string {
  // "[" begins the name of another workbook.
  if (!sheet || sheet.includes('[')) return text;
  // "Jan:Mar" stands for several sheets.
  const name = sheet.split(':').map(toSheetName).join(':');
  return name === sheet ? text : `'${name.replaceAll("'", "''")}'!${area}`;
}

/** Excel reports a whole file as damaged if one formula is malformed. */
function checkFormula(entered: string): string {
  const formula = tokenize(entered).map(useSheetName).join('');
  try {
    // Table columns are valid, although they are not calculated here.
    if (!formula.includes('[')) parseFormula(formula);
    return formula;
  } catch (error) {
    throw new InputError(
      `The formula =${formula} is not valid: ${errorMessage(error)}. Use English names, commas between arguments and 'My costs'!A1 for another sheet.`,
    );
  }
}

const toIsoDate = (_date: string, day: string, month: string, year: string): string =>
  [year, month.padStart(2, '0'), day.padStart(2, '0')].join('-');
