import { statSync } from 'node:fs';
import Database from '#platform/system/sqlite.ts';
import { errorCode } from '#shared/errors.ts';

/** The size of SQLite's file header. A shorter file is not a database. */
const headerSize = 100;

/** Reads a pragma without changing the file. Returns null if the file is missing or is not a database. */
export function readSqlitePragma(file: string, pragma: string): unknown {
  const size = statSync(file, { throwIfNoEntry: false })?.size ?? 0;
  if (size < headerSize) return null;
  let database: Database.Database | undefined;
  try {
    database = new Database(file, { readonly: true, fileMustExist: true });
    return database.pragma(pragma, { simple: true });
  } catch (error) {
    if (['SQLITE_NOTADB', 'SQLITE_CORRUPT'].includes(errorCode(error) ?? '')) return null;
    throw error;
  } finally {
    database?.close();
  }
}

export function isReadableSqliteDatabase(file: string): boolean {
  return readSqlitePragma(file, 'schema_version') !== null;
}
