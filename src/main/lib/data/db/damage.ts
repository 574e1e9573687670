import { existsSync, rmSync, writeFileSync } from 'node:fs';
import { errorCode } from '#shared/errors.ts';
import { getDatabase } from './database.ts';

/** Whether a failure says that the file itself is broken, so that trying again cannot help. */
export function isDatabaseDamage(error: unknown): boolean {
  const code = errorCode(error);
  return code === 'SQLITE_NOTADB' || code?.startsWith('SQLITE_CORRUPT') === true;
}

/**
 * For failures that came up while the application ran: when one shows damage, the next start repairs the
 * database. Answers whether it did, so that the user can be asked to restart.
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
