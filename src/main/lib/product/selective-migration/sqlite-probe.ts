import { statSync } from 'node:fs';
import Database from 'better-sqlite3';
import { errorCode } from '#shared/errors.ts';

/** A file that is shorter cannot even hold the header of a database. */
const headerSize = 100;

/** Reads one value of a database without changing the file. Null when there is no database in it. */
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
