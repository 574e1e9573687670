import Papa from 'papaparse';
import { decodeText } from '#shared/decode-text.ts';
import { readInputFile } from '../common/files.ts';
import { InputError } from '../common/input-error.ts';
import { cellAddress } from './address.ts';
import { convertColumns, escapeText } from './csv-columns.ts';
import type { Entry } from './entry.ts';

interface Csv {
  /** The first row is the header. */
  rows: Entry[][];
  /** What the user should know about the data. */
  notes: string[];
}

const delimiters = [';', '\t', ',', '|'];
const sampleRows = 200;
const totalLabel =
  /^(?:grand |sub)?(?:total|sum(?:me|ma)?|gesamt\p{L}*|totale|合计|总计|小计)(?!\p{L})/iu;

/** Reads the table of a CSV file as data: a field that looks like a formula stays text. */
export async function readCsv(file: string): Promise<Csv> {
  const content = await decodeText(readInputFile(file));
  // Excel writes this line for itself.
  const [declaration, declared] = /^\uFEFF?sep=(.)\r?\n/.exec(content) ?? [''];
  const text = content.slice(declaration.length);
  const delimiter = declared ?? findDelimiter(text);
  const lines = parse(text, delimiter);
  const width = findWidth(lines);
  // Exports often begin with a title, the account or the period. Those of accounting programs say so in many fields.
  const start = lines.findIndex(
    (line, index) =>
      countFilled(line) >= Math.max(1, width * 0.6) &&
      !(line.length !== width && hasNumbers(line) && isHeader(lines[index + 1], width)),
  );
  const [header, ...data] = lines.slice(Math.max(start, 0));
  if (!header) throw new InputError(`${file} is empty.`);
  const { columns, notes } = convertColumns(header, data, delimiter === ',');
  const rows = [header.map(escapeText), ...data.map((_, row) => columns.map((each) => each[row]!))];
  const area = `The table has the cells A1:${cellAddress(rows.length, columns.length)}.`;
  const titles = lines.slice(0, start).map((line) => line.filter(Boolean).join(' '));
  return {
    rows,
    notes: [
      ...(titles.length > 0
        ? [`These lines above the table were left out: ${quote(titles)}. ${area}`]
        : []),
      ...describeTotals(data),
      ...describeRepetitions(data),
      ...notes,
    ].map((note) => `${file}: ${note}`),
  };
}

/** Returns the trimmed fields of all lines that are not empty. Blanks around a text would hide it from `SUMIFS`. */
function parse(text: string, delimiter: string, preview = 0): string[][] {
  return Papa.parse<string[]>(text, {
    delimiter,
    preview,
    skipEmptyLines: 'greedy',
  }).data.map((line) => line.map((field) => field.replaceAll('\u00A0', ' ').trim()));
}

/** Returns the delimiter that gives the most lines the same number of fields. Titles and decimal commas do not. */
function findDelimiter(text: string): string {
  const scores = delimiters.map((delimiter) => {
    const sample = parse(text, delimiter, sampleRows);
    const width = findWidth(sample);
    return width > 1 ? sample.filter((line) => line.length === width).length : 0;
  });
  return delimiters[scores.indexOf(Math.max(...scores))]!;
}

/** Returns the most frequent number of fields. */
function findWidth(lines: string[][]): number {
  const counts = new Map<number, number>();
  for (const { length } of lines) counts.set(length, (counts.get(length) ?? 0) + 1);
  return [...counts].reduce((best, each) => (each[1] > best[1] ? each : best), [0, 0])[0];
}

const countFilled = (line: string[]) => line.filter(Boolean).length;
const hasNumbers = (line: string[]) => line.some((field) => /^\d+$/.test(field));
const isHeader = (line: string[] = [], width: number) => line.length === width && !hasNumbers(line);
const quote = (texts: string[]) => texts.map((text) => JSON.stringify(text)).join(', ');

function describeTotals(data: string[][]): string[] {
  return data.flatMap((line, index) => {
    const label = line.find(Boolean) ?? '';
    if (!totalLabel.test(label) || !line.some((field) => /\d/.test(field))) return [];
    return `Row ${index + 2} ("${label}") looks like a total. Leave it out of your own totals.`;
  });
}

function describeRepetitions(data: string[][]): string[] {
  const seen = new Set<string>();
  const repeated = data.flatMap((line, index) => {
    const key = JSON.stringify(line);
    if (seen.has(key)) return index + 2;
    seen.add(key);
    return [];
  });
  if (repeated.length === 0) return [];
  const rows = repeated.slice(0, 10).join(', ') + (repeated.length > 10 ? ' …' : '');
  return [
    `${repeated.length} rows repeat an earlier row in every field (${rows}). Totals count them again: ask the user whether they are duplicates.`,
  ];
}
