import { existsSync, rmSync } from 'node:fs';
import Database from '#platform/system/sqlite.ts';

/** Reads something small from a database of the old data, and leaves no trace beside it. */
export function readDatabase<Result>(
  file: string,
  read: (database: Database.Database) => Result,
): Result {
  // SQLite creates these to read a database with a write-ahead log.
  const created = ['-wal', '-shm']
    .map((suffix) => file + suffix)
    .filter((name) => !existsSync(name));
  const database = new Database(file, { readonly: true, fileMustExist: true });
  try {
    return read(database);
  } finally {
    database.close();
    for (const name of created) rmSync(name, { force: true });
  }
}
