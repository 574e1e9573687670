import path from 'node:path';
import type Database from 'better-sqlite3';

/** Some sources count seconds. Read as milliseconds, those of today lie in January 1970. */
const latestSeconds = 100_000_000_000;
const latestTime = Date.UTC(9999, 11, 31);

export type ForeignRow = Readonly<Record<string, unknown>>;

/** Returns the names of a table's columns, and none for a table that does not exist. */
export function listColumns(database: Database.Database, table: string): string[] {
  return database.prepare('SELECT name FROM pragma_table_info(?)').pluck().all(table) as string[];
}

/** Reads those of the columns that the table has. Other versions of a program may lack some, or the whole table. */
export function readProjectedRows(
  database: Database.Database,
  table: string,
  columns: readonly string[],
): ForeignRow[] {
  const present = new Set(listColumns(database, table));
  const selected = columns.filter((column) => present.has(column)).map(quote);
  if (selected.length === 0) return [];
  return database
    .prepare(`SELECT ${selected.join(', ')} FROM ${quote(table)}`)
    .all() as ForeignRow[];
}

/** Returns SQL for a column, or for null if the table lacks it. */
export function columnOrNull(present: readonly string[], column: string): string {
  return present.includes(column) ? quote(column) : 'NULL';
}

/** Returns a text that is not empty, and null for anything else. Numbers count as text. */
export function readText(value: unknown): string | null {
  const text = typeof value === 'number' || typeof value === 'bigint' ? String(value) : value;
  return typeof text === 'string' && text.trim() !== '' ? text : null;
}

/** Returns a text by which records can be found again, and null for anything else. Damaged ones can hold zero bytes. */
export function readId(value: unknown): string | null {
  const text = readText(value);
  return text?.includes('\0') ? null : text;
}

/** Returns an absolute path. A relative one would depend on where this program was started. */
export function readDirectory(value: unknown): string | null {
  const text = readId(value);
  return text !== null && path.isAbsolute(text) ? path.resolve(text) : null;
}

/** Returns a time in milliseconds, whether the source counts those or seconds, and null for anything else. */
export function readTime(value: unknown): number | null {
  if (typeof value !== 'number' || !(value > 0)) return null;
  const time = value < latestSeconds ? value * 1000 : value;
  return time <= latestTime ? time : null;
}

function quote(name: string): string {
  return `"${name.replaceAll('"', '""')}"`;
}
