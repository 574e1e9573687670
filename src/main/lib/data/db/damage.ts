import { existsSync, rmSync, writeFileSync } from 'node:fs';
import { errorCode } from '#shared/errors.ts';
import { getDatabase, writeTransaction } from './database.ts';
import { clearSearchIndex } from './schema-repairs.ts';

/** Returns whether the error means that the file is corrupt, so that a retry cannot help. */
export function isDatabaseDamage(error: unknown): boolean {
  const code = errorCode(error);
  return code === 'SQLITE_NOTADB' || code?.startsWith('SQLITE_CORRUPT') === true;
}

/** Returns whether only the search index is corrupt. Its content can be read again from the messages. */
export function isSearchIndexDamage(error: unknown): boolean {
  return errorCode(error) === 'SQLITE_CORRUPT_VTAB';
}

/**
 * Schedules a repair for the next start if the error shows corruption. Returns whether it did, so that the
 * caller can ask the user to restart. A corrupt search index is emptied at once and refilled in the background.
 */
export function reportDatabaseFailure(error: unknown): boolean {
  if (!isDatabaseDamage(error)) return false;
  if (isSearchIndexDamage(error) && emptySearchIndex()) return false;
  writeFileSync(markFile(getDatabase().$client.name), '');
  return true;
}

function emptySearchIndex(): boolean {
  try {
    writeTransaction(() => clearSearchIndex(getDatabase().$client));
    return true;
  } catch {
    return false;
  }
}

export function isMarkedDamaged(file: string): boolean {
  return existsSync(markFile(file));
}

export function clearDamageMark(file: string): void {
  rmSync(markFile(file), { force: true });
}

const markFile = (file: string) => `${file}.damaged`;
