import { readCellFormats, type CellFormat } from './cell-format.ts';
import { readRelations } from './relations.ts';
import { readZip } from './read-zip.ts';
import { maxSheetColumns, maxSheetRows, type Sheet } from './sheet.ts';
import { findAll, readXml } from './xml.ts';

/** Returns the cells of an Excel workbook as text, sheet by sheet. */
export async function readWorkbook(bytes: Uint8Array<ArrayBuffer>): Promise<Sheet[]> {
  const readEntry = readZip(bytes);
  const main = 'xl/workbook.xml';
  const workbook = await readXml(readEntry, main);
  const fileOf = await readRelations(readEntry, main);
  const words = findAll(await readXml(readEntry, 'xl/sharedStrings.xml'), 'si').map(textOf);
  const formats = readCellFormats(await readXml(readEntry, 'xl/styles.xml'));
  const shown = findAll(workbook, 'sheet').filter(
    (sheet) => (sheet.getAttribute('state') ?? 'visible') === 'visible',
  );
  return Promise.all(
    shown.map(async (sheet) => {
      const content = await readXml(readEntry, fileOf(sheet));
      const rows = readRows(content, words, formats);
      return { name: sheet.getAttribute('name') ?? '', rows };
    }),
  );
}

function readRows(
  sheet: Document,
  words: readonly string[],
  formats: readonly CellFormat[],
): string[][] {
  const rows: string[][] = [];
  for (const row of findAll(sheet, 'row')) {
    const place = Number(row.getAttribute('r') ?? rows.length + 1);
    if (place > maxSheetRows) break;
    const cells: string[] = [];
    for (const cell of findAll(row, 'c')) {
      const column = columnOf(cell.getAttribute('r')) ?? cells.length;
      if (column >= maxSheetColumns) break;
      // Empty cells and rows are not stored.
      while (cells.length < column) cells.push('');
      cells[column] = readCell(cell, words, formats);
    }
    while (rows.length < place - 1) rows.push([]);
    rows.push(cells);
  }
  return rows;
}

function readCell(cell: Element, words: readonly string[], formats: readonly CellFormat[]): string {
  const [value] = findAll(cell, 'v');
  const [formula] = findAll(cell, 'f');
  // Libraries that write formulas without calculating them store no value.
  if (!value && formula?.textContent) return `=${formula.textContent}`;
  const text = value?.textContent ?? '';
  switch (cell.getAttribute('t') ?? 'n') {
    case 's':
      return words[Number(text)] ?? '';
    case 'inlineStr':
      return textOf(cell);
    case 'b':
      return text === '1' ? 'TRUE' : 'FALSE';
    case 'str':
    case 'e':
    case 'd':
      return text;
    default:
      return text && (formats[Number(cell.getAttribute('s'))] ?? String)(Number(text));
  }
}

/** Returns the zero-based column of a cell reference: 27 for "AB12". */
function columnOf(reference: string | null): number | undefined {
  const letters = /^[A-Z]+/.exec(reference ?? '')?.[0];
  if (!letters) return undefined;
  return Array.from(letters).reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0) - 1;
}

/** Returns the text of a string item without its phonetic hints. */
function textOf(element: Element): string {
  return findAll(element, 't')
    .filter((text) => text.parentElement?.localName !== 'rPh')
    .map((text) => text.textContent)
    .join('');
}
