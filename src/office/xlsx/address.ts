import { InputError } from '../common/input-error.ts';

export const maxRow = 1_048_576;
export const maxColumn = 16_384;

/** A rectangle of cells. Rows and columns count from 1. */
export interface Area {
  top: number;
  left: number;
  bottom: number;
  right: number;
}

export function columnNumber(letters: string): number {
  return Array.from(letters.toUpperCase()).reduce(
    (sum, letter) => sum * 26 + letter.charCodeAt(0) - 64,
    0,
  );
}

export function columnLetters(column: number): string {
  if (column <= 0) return '';
  return (
    columnLetters(Math.floor((column - 1) / 26)) + String.fromCharCode(65 + ((column - 1) % 26))
  );
}

export function cellAddress(row: number, column: number): string {
  return `${columnLetters(column)}${row}`;
}

/** Parses "B2", "B2:D9", "B:D" or "2:9", with or without dollar signs. */
export function parseArea(text: string): Area {
  const corners = text.split(':').map((corner) => /^\$?([a-z]{0,3})\$?([1-9]\d*)?$/i.exec(corner));
  const [first, last] = [corners[0], corners.at(-1)];
  if (first?.[0] && last?.[0]) {
    const rows = [Number(first[2] ?? 1), Number(last[2] ?? maxRow)];
    const columns = [columnNumber(first[1]!) || 1, columnNumber(last[1]!) || maxColumn];
    const [bottom, right] = [Math.max(...rows), Math.max(...columns)];
    if (bottom <= maxRow && right <= maxColumn) {
      return { top: Math.min(...rows), left: Math.min(...columns), bottom, right };
    }
  }
  throw new InputError(`"${text}" is not a cell or a range such as B2:D9.`);
}

export function formatArea({ top, left, bottom, right }: Area): string {
  return `${cellAddress(top, left)}:${cellAddress(bottom, right)}`;
}

/** Returns the numbers from `first` to `last`. */
export function sequence(first: number, last: number): number[] {
  return Array.from({ length: last - first + 1 }, (_, index) => first + index);
}

export function quoteSheetName(name: string): string {
  return `'${name.replaceAll("'", "''")}'`;
}

export function unquoteSheetName(name: string): string {
  return name.startsWith("'") ? name.slice(1, -1).replaceAll("''", "'") : name;
}
