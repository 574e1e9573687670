import { Readable } from 'node:stream';
import ExcelJS from 'exceljs';
import { readInputFile } from '../common/files.ts';
import type { Entry } from './entry.ts';

/** Numbers with leading zeros or more than 15 digits are codes, which a number cell would corrupt. */
const plainNumber = /^-?(?:0|[1-9]\d{0,14})(?:\.\d+)?$/;

/** Reads a CSV file as data: a field that looks like a formula stays text. */
export async function readCsv(file: string): Promise<Entry[][]> {
  const text = decode(readInputFile(file));
  const [header = ''] = text.split('\n', 1);
  const [delimiter] = [',', ';', '\t'].sort(
    (a, b) => header.split(b).length - header.split(a).length,
  );
  const sheet = await new ExcelJS.Workbook().csv.read(Readable.from([text]), {
    map: (field: string) => field,
    parserOptions: { delimiter },
  });
  return (sheet.getRows(1, sheet.rowCount) ?? []).map((row) =>
    Array.from({ length: row.cellCount }, (_, index) => toEntry(row.getCell(index + 1).text)),
  );
}

function toEntry(field: string): Entry {
  if (plainNumber.test(field)) return Number(field);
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
