import { constants, copyFileSync, renameSync, rmSync, statSync } from 'node:fs';
import Database from '#platform/system/sqlite.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { CodedError, errorCode } from '#shared/errors.ts';
import { clearDamageMark, isDatabaseDamage, isMarkedDamaged } from './damage.ts';
import type { AppDatabase } from './database.ts';
import { configureConnection, initializeDatabaseSchema } from './initialize-schema.ts';
import { removeOldCopies, updateCopy } from './kept-copies.ts';
import {
  getMigrationsPath,
  hasDivergedHistory,
  pendingMigrations,
  readAppliedSnapshot,
  readMigrations,
} from './migrations.ts';
import { createQueryBuilder } from './query-builder.ts';
import {
  type DatabaseRecovery,
  finishRecovery,
  rebuildDatabase,
  recoverDatabase,
} from './recover-database.ts';
import { clearSearchIndex } from './schema-repairs.ts';
import { validateSessionNamespaceSchema } from './session-namespace-contract.ts';

const log = createCategoryLogger('Database');

/** Checking a larger file would delay start-up. Damage in such a file is found when it is read. */
const maxCheckedBytes = 32 * 1024 * 1024;

/** Copying more takes longer than a user would wait for the window. */
const maxCopiedBytes = 1024 ** 3;

export interface OpenOptions {
  /** For development builds: rebuilds a database whose migrations have since been rewritten. */
  repairSchemaDrift?: boolean;
}

interface OpenedDatabase {
  database: AppDatabase;
  /** Set when the user must be told that the file was damaged or that a repair left data behind. */
  recovery: DatabaseRecovery | undefined;
}

/**
 * Opens the main database, which may be an empty file, and migrates it. A damaged file is set aside and its
 * readable rows are copied into a new one. Throws `DATABASE_HISTORY_UNKNOWN`, leaving the data untouched, if
 * the file was built by other migrations and may not be repaired.
 */
export function openApplicationDatabase(
  file: string,
  migrationsFolder = getMigrationsPath(),
  options: OpenOptions = {},
): OpenedDatabase {
  log.info('Initializing database', { dbPath: file });
  finishRecovery(file);
  removeOldCopies(file);
  if (!isMarkedDamaged(file)) {
    try {
      return openAndMigrate(file, migrationsFolder, options);
    } catch (error) {
      if (!isDatabaseDamage(error)) throw error;
      log.error('The main database is damaged', { file, error });
    }
  }
  const recovery = recoverDatabase(file, readMigrations(migrationsFolder));
  log.warn('The main database was recovered', recovery);
  const { database } = openAndMigrate(file, migrationsFolder, options);
  clearDamageMark(file);
  return { database, recovery };
}

/** Opens a further connection to a database that is already migrated. */
export function connectDatabase(file: string): AppDatabase {
  return withNewConnection(file, (client) => {
    configureConnection(client);
    return createQueryBuilder(client);
  });
}

function openAndMigrate(
  file: string,
  migrationsFolder: string,
  options: OpenOptions,
): OpenedDatabase {
  const recovery = prepareUpdate(file, migrationsFolder, options);
  const database = withNewConnection(file, (client) => {
    const handle = initializeDatabaseSchema(client, migrationsFolder);
    if (statSync(file).size <= maxCheckedBytes) {
      assertIntegrity(client);
      // The check has filled the cache with the file.
      client.pragma('shrink_memory');
    }
    return handle;
  });
  return { database, recovery };
}

/** Backs up or repairs a file that has pending migrations. */
function prepareUpdate(
  file: string,
  migrationsFolder: string,
  { repairSchemaDrift }: OpenOptions,
): DatabaseRecovery | undefined {
  const migrations = readMigrations(migrationsFolder);
  // No connection may be open while the file is copied: closing any descriptor of it drops SQLite's locks.
  const applied = inspect(file, readAppliedSnapshot);
  if (applied.appliedCount === 0) return undefined;
  if (pendingMigrations(applied, migrations).length === 0) return undefined;
  if (!hasDivergedHistory(applied, migrations)) {
    backUp(file);
    return undefined;
  }
  if (repairSchemaDrift) return repairDevelopmentSchemaDrift(file, migrationsFolder);
  throw new CodedError('DATABASE_HISTORY_UNKNOWN', { details: { kind: 'start', path: file } });
}

/** Copies the rows into the current schema. Returns a report only if some data did not fit. */
function repairDevelopmentSchemaDrift(
  file: string,
  migrationsFolder: string,
): DatabaseRecovery | undefined {
  try {
    const result = rebuildDatabase(file, readMigrations(migrationsFolder));
    log.warn('Rebuilt the main database for the current migrations', result);
    inspect(file, validateSessionNamespaceSchema);
    return result.incompleteTables.length > 0 ? result : undefined;
  } catch (error) {
    log.error('DB initialization failed', { stage: 'development-schema-repair', error });
    throw error;
  }
}

/** Throws if the file is corrupt. If only the search index is, it is emptied and refilled in the background. */
function assertIntegrity(client: Database.Database): void {
  const check = () =>
    (client.pragma('quick_check(20)') as { quick_check: string }[])
      .map((row) => row.quick_check)
      .filter((finding) => finding !== 'ok');
  let findings = check();
  if (findings.length > 0 && findings.every((finding) => finding.includes('messages_fts'))) {
    log.warn('The search index is damaged', { findings });
    client.transaction(() => clearSearchIndex(client))();
    findings = check();
  }
  if (findings.length > 0) throw new Database.SqliteError(findings[0]!, 'SQLITE_CORRUPT');
}

function inspect<Result>(file: string, read: (client: Database.Database) => Result): Result {
  return withNewConnection(file, (client) => {
    const result = read(client);
    client.close();
    return result;
  });
}

/** Opens a connection and closes it again if `setUp` throws. */
function withNewConnection<Result>(
  file: string,
  setUp: (client: Database.Database) => Result,
): Result {
  const client = new Database(file, { fileMustExist: true });
  try {
    return setUp(client);
  } catch (error) {
    try {
      client.close();
    } catch (closeError) {
      log.error('Failed to close uninitialized database', { error: closeError });
    }
    throw error;
  }
}

/**
 * Keeps one copy from before the latest update, in case a new version corrupts the data. A very large file is copied only
 * where the file system can share the content, because the window opens later.
 */
function backUp(file: string): void {
  const isLarge = statSync(file).size > maxCopiedBytes;
  const mode = isLarge ? constants.COPYFILE_FICLONE_FORCE : constants.COPYFILE_FICLONE;
  const copy = updateCopy(file);
  try {
    copyFileSync(file, `${copy}.tmp`, mode);
    renameSync(`${copy}.tmp`, copy);
  } catch (error) {
    // The update itself needs little space, and the user would otherwise be locked out.
    if (!isLarge && errorCode(error) !== 'ENOSPC') throw error;
    rmSync(`${copy}.tmp`, { force: true });
    log.warn('The database is updated without a copy', { file, error });
  }
}
