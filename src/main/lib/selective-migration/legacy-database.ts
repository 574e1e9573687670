import Database from '#platform/system/sqlite.ts';
import type { AppDatabase } from '#main/lib/data/db/database.ts';
import { initializeDatabaseSchema } from '#main/lib/data/db/initialize-schema.ts';
import { PathManager } from '#main/lib/data/paths/path-manager.ts';
import { assertDatabaseFilePaths } from '#main/lib/system/claim-files/database-files.ts';
import { assertClaimRegularFile } from '#main/lib/system/claim-files/regular-file.ts';
import { CodedError } from '#shared/errors.ts';
import type { SelectiveEnvironmentStore } from './environment-store.ts';
import { isReadableSqliteDatabase } from './sqlite-probe.ts';

/** Whether identities have data of their own, and since which stage. */
interface Phase {
  active: boolean;
  stage: string;
}

/** Allows start-up to open the database that all accounts share as the main database, once. */
export type LegacySharedDatabasePermit = Readonly<{ kind: 'legacy-shared-database' }>;

const permits = new WeakMap<
  LegacySharedDatabasePermit,
  { userData: string; store: SelectiveEnvironmentStore }
>();

export function prepareLegacySharedDatabasePermit(
  userData: string,
  store: SelectiveEnvironmentStore,
): LegacySharedDatabasePermit {
  const permit: LegacySharedDatabasePermit = Object.freeze({ kind: 'legacy-shared-database' });
  permits.set(permit, { userData, store });
  return permit;
}

/** Returns false without a permit. Throws if it is not valid for this directory or was used before. */
export function consumeLegacySharedDatabasePermit(
  permit: LegacySharedDatabasePermit | undefined,
  userData: string,
): boolean {
  if (!permit) return false;
  const issued = permits.get(permit);
  // It works at most once, even if the checks below fail.
  permits.delete(permit);
  const environment = issued?.userData === userData ? issued.store.resolve() : undefined;
  if (environment?.mode !== 'shared' || environment.roots.userData !== userData) {
    throw new CodedError('SELECTIVE_SHARED_PERMIT_INVALID');
  }
  assertLegacyDatabaseFormat(userData);
  return true;
}

/** Throws if there is a shared database that SQLite cannot read. */
export function assertLegacyDatabaseFormat(userData: string): void {
  const { path: file } = PathManager.selectiveDatabase(userData);
  if (assertClaimRegularFile(file, true) && !isReadableSqliteDatabase(file)) {
    throw new CodedError('SELECTIVE_SOURCE_DATABASE_INVALID');
  }
}

/** Opens the shared database for a migration that changes it in place. Never creates it. */
export function openSelectiveMigrationDatabase(
  userData: string,
  { active, stage }: Phase,
  inspectDirectory: (userData: string) => void = assertDatabaseFilePaths,
): Database.Database {
  if (!active || stage !== 'phase7') throw new CodedError('CLAIM_PHASE_REQUIRED');
  inspectDirectory(userData);
  const { path: file } = PathManager.selectiveDatabase(userData);
  assertClaimRegularFile(file);
  if (!isReadableSqliteDatabase(file)) throw new CodedError('SELECTIVE_SOURCE_DATABASE_INVALID');
  const database = new Database(file, { fileMustExist: true });
  try {
    database.pragma('busy_timeout = 5000');
    database.pragma('foreign_keys = ON');
    return database;
  } catch (error) {
    database.close();
    throw error;
  }
}

/** Returns the function with which the migration runtime opens the shared database in the current format. */
export function createSelectiveDatabaseOwner(userData: string, policy: Phase): () => AppDatabase {
  return () => {
    const client = openSelectiveMigrationDatabase(userData, policy);
    try {
      return initializeDatabaseSchema(client);
    } catch (error) {
      client.close();
      throw error;
    }
  };
}
