import { existsSync, rmSync, writeFileSync } from 'node:fs';
import { errorCode } from '#shared/errors.ts';
import { getDatabase } from './database.ts';

/** Returns whether the error means that the file is corrupt, so that a retry cannot help. */
export function isDatabaseDamage(error: unknown): boolean {
  const code = errorCode(error);
  return code === 'SQLITE_NOTADB' || code?.startsWith('SQLITE_CORRUPT') === true;
}

/**
 * Schedules a repair for the next start if the error shows corruption. Returns whether it did, so that the
 * caller can ask the user to restart.
 */
export function reportDatabaseFailure(error: unknown): boolean {
  if (!isDatabaseDamage(error)) return false;
  writeFileSync(markFile(getDatabase().$client.name), '');
  return true;
}

export function isMarkedDamaged(file: string): boolean {
  return existsSync(markFile(file));
}

export function clearDamageMark(file: string): void {
  rmSync(markFile(file), { force: true });
}

const markFile = (file: string) => `${file}.damaged`;
