import { getDefaultStore } from 'jotai';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { findAll } from './xml.ts';

export type CellFormat = (value: number) => string;

/** The number formats that workbooks refer to by id without defining them. */
const builtInCodes: Partial<Record<string, string>> = {
  1: '0',
  2: '0.00',
  3: '#,##0',
  4: '#,##0.00',
  9: '0%',
  10: '0.00%',
  14: 'd',
  15: 'd',
  16: 'd',
  17: 'd',
  18: 'h',
  19: 'h',
  20: 'h',
  21: 'h',
  22: 'd h',
  37: '#,##0',
  38: '#,##0',
  39: '#,##0.00',
  40: '#,##0.00',
};

/** Returns the number formats, indexed as the cells' style attribute refers to them. */
export function readCellFormats(styles: Document): CellFormat[] {
  const codes = new Map(
    findAll(styles, 'numFmt').map((format) => [
      format.getAttribute('numFmtId'),
      format.getAttribute('formatCode'),
    ]),
  );
  const [cells] = findAll(styles, 'cellXfs');
  if (!cells) return [];
  return findAll(cells, 'xf').map((cell) => {
    const id = cell.getAttribute('numFmtId') ?? '';
    return createFormat(codes.get(id) ?? builtInCodes[id] ?? '');
  });
}

/** The epoch of spreadsheet dates. */
const firstDay = Date.UTC(1899, 11, 30);
const dayLength = 86_400_000;

/** Creates a formatter for a code like `#,##0.00 "€"`. It approximates the code in the user's locale. */
function createFormat(code: string): CellFormat {
  const language = getDefaultStore().get(languageAtom);
  // Literal text and the sections for negative numbers and zero are ignored.
  const [bare = ''] = code.replaceAll(/"[^"]*"|\\.|\[[^\]]*\]|_./g, '').split(';');
  const hasDate = /[dy]/i.test(bare);
  const hasTime = /[hs]/i.test(bare);
  if (hasDate || hasTime) {
    const format = new Intl.DateTimeFormat(language, {
      timeZone: 'UTC',
      ...(hasDate && { dateStyle: 'medium' }),
      ...(hasTime && { timeStyle: 'short' }),
    });
    return (value) => format.format(firstDay + value * dayLength);
  }
  const isExact = /[0#]/.test(bare);
  const decimals = /\.([0#]+)/.exec(bare)?.[1]?.length ?? 0;
  const format = new Intl.NumberFormat(language, {
    style: bare.includes('%') ? 'percent' : 'decimal',
    useGrouping: bare.includes(','),
    minimumFractionDigits: decimals,
    maximumFractionDigits: isExact ? decimals : 10,
  });
  return (value) => format.format(value);
}
