import { maxSheetRows } from './sheet.ts';

/** Parses delimited text into rows of cells, detecting the separator. */
export function readCsv(text: string): string[][] {
  const [firstLine = ''] = text.split('\n', 1);
  const countIn = (separator: string): number => firstLine.split(separator).length;
  const [separator = ','] = [',', ';', '\t'].toSorted((a, b) => countIn(b) - countIn(a));
  const rows: string[][] = [];
  let row: string[] = [];
  // A quoted cell can contain separators, line breaks and doubled quotes.
  const cells = new RegExp(
    String.raw`(?:"((?:[^"]|"")*)"|([^${separator}\r\n]*))(${separator}|\r?\n|$)`,
    'g',
  );
  for (const [, quoted, plain = '', end] of text.replace(/^\uFEFF/, '').matchAll(cells)) {
    row.push(quoted === undefined ? plain : quoted.replaceAll('""', '"'));
    if (end === separator) continue;
    if (row.length > 1 || row[0]) rows.push(row);
    if (!end || rows.length === maxSheetRows) break;
    row = [];
  }
  return rows;
}
