import { lstatSync, readdirSync } from 'node:fs';
import path from 'node:path';
import type Database from 'better-sqlite3';
import { APP_DATA_DIRECTORY } from '#main/lib/apps/constants.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { assertClaimPhysicalDirectory } from '#main/lib/system/claim-files/source-root.ts';
import { errorCode } from '#shared/errors.ts';
import { readDatabase } from '../../read-database.ts';

const log = createCategoryLogger('Claims');

/** Finds the databases that the agents of applications had for all accounts. Links are not followed. */
export function* listAppDatabases(
  sdkRoot: string,
  assertCurrent: () => void = () => {},
): Generator<{ appId: string; file: string }, void> {
  const root = path.join(sdkRoot, APP_DATA_DIRECTORY);
  if (!isReal(root)) return;
  assertClaimPhysicalDirectory(root);
  for (const entry of readdirSync(root, { withFileTypes: true })) {
    assertCurrent();
    if (!entry.isDirectory()) continue;
    const host = path.join(root, entry.name, 'host');
    if (!isReal(host)) continue;
    assertClaimPhysicalDirectory(host);
    const file = path.join(host, 'agent.db');
    if (isReal(file)) yield { appId: entry.name, file };
  }
}

/** Returns what `read` finds in all of these databases. One that is damaged has nothing. */
export function scanAppDatabases<Result>(
  sdkRoot: string,
  read: (database: Database.Database) => readonly Result[],
): Result[] {
  return Array.from(listAppDatabases(sdkRoot)).flatMap(({ appId, file }) => {
    try {
      return readDatabase(file, read);
    } catch (error) {
      const code = errorCode(error);
      if (!code?.startsWith('SQLITE_')) throw error;
      log.warn('Failed to read the old sessions of an application', { appId, code });
      return [];
    }
  });
}

function isReal(file: string): boolean {
  return lstatSync(file, { throwIfNoEntry: false })?.isSymbolicLink() === false;
}
