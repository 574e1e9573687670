import { maxSheetRows } from './sheet.ts';

/** The cells of a table that was saved as text, whatever separates them. */
export function readCsv(text: string): string[][] {
  const [firstLine = ''] = text.split('\n', 1);
  const countIn = (separator: string): number => firstLine.split(separator).length;
  const [separator = ','] = [',', ';', '\t'].toSorted((a, b) => countIn(b) - countIn(a));
  const rows: string[][] = [];
  let row: string[] = [];
  // A quoted cell holds separators, line ends and doubled quotes.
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
