import { constants, copyFileSync, renameSync, statSync } from 'node:fs';
import Database from 'better-sqlite3';
import { drizzle } from 'drizzle-orm/better-sqlite3';
import type { MigrationMeta } from 'drizzle-orm/migrator';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { clearDamageMark, isDatabaseDamage, isMarkedDamaged } from './damage.ts';
import type { AppDatabase } from './database.ts';
import {
  applyMigrations,
  getMigrationsPath,
  hasOtherHistory,
  pendingMigrations,
  readAppliedSnapshot,
  readMigrations,
} from './migrations.ts';
import { type DatabaseRecovery, finishRecovery, recoverDatabase } from './recover-database.ts';

const log = createCategoryLogger('Database');

/** A larger file would hold the start up. What is damaged in it shows when it is read. */
const maxCheckedBytes = 32 * 1024 * 1024;

interface OpenedDatabase {
  database: AppDatabase;
  /** Set when the file was damaged: what the user must be told. */
  recovery: DatabaseRecovery | undefined;
}

/**
 * Opens the main database, which may be an empty file, and brings its tables up to date. A damaged one is
 * kept aside, and what can be read of it goes into a new one.
 */
export function openApplicationDatabase(
  file: string,
  migrationsFolder = getMigrationsPath(),
): OpenedDatabase {
  log.info('Initializing database', { dbPath: file });
  const migrations = readMigrations(migrationsFolder);
  finishRecovery(file);
  if (!isMarkedDamaged(file)) {
    try {
      return { database: openAndMigrate(file, migrations), recovery: undefined };
    } catch (error) {
      if (!isDatabaseDamage(error)) throw error;
      log.error('The main database is damaged', { file, error });
    }
  }
  const recovery = recoverDatabase(file, migrations);
  log.warn('The main database was recovered', recovery);
  const database = openAndMigrate(file, migrations);
  clearDamageMark(file);
  return { database, recovery };
}

/** A further connection, for a thread of its own. */
export function connectDatabase(file: string): AppDatabase {
  return drizzle({ client: connect(file) });
}

function openAndMigrate(file: string, migrations: readonly MigrationMeta[]): AppDatabase {
  let client = connect(file);
  try {
    const applied = readAppliedSnapshot(client);
    const isOutdated = pendingMigrations(applied, migrations).length > 0;
    if (isOutdated && applied.appliedCount > 0) {
      // Closed first: when this process closes any other descriptor of the file, SQLite loses its locks.
      client.close();
      if (hasOtherHistory(applied, migrations)) repairDevelopmentSchemaDrift(file, migrations);
      else keepCopy(file);
      client = connect(file);
    }
    const database = initializeDatabaseSchema(client, migrations);
    if (statSync(file).size <= maxCheckedBytes) assertSound(client);
    return database;
  } catch (error) {
    client.close();
    if (!isDatabaseDamage(error)) log.error('DB initialization failed', { error });
    throw error;
  }
}

/** Brings the tables behind a connection up to date. */
export function initializeDatabaseSchema(
  client: Database.Database,
  migrations: readonly MigrationMeta[],
): AppDatabase {
  const pending = pendingMigrations(readAppliedSnapshot(client), migrations);
  if (pending.length > 0) {
    log.info('Running migrations', { count: pending.length });
    applyMigrations(client, pending);
    log.info('Migrations completed');
  }
  return drizzle({ client });
}

/** Moves what a database holds into the tables as they are made now. */
function repairDevelopmentSchemaDrift(file: string, migrations: readonly MigrationMeta[]): void {
  log.warn('The main database has other migrations', recoverDatabase(file, migrations));
}

function assertSound(client: Database.Database): void {
  const finding = client.pragma('quick_check(1)', { simple: true }) as string;
  if (finding !== 'ok') throw new Database.SqliteError(finding, 'SQLITE_CORRUPT');
}

function connect(file: string): Database.Database {
  const client = new Database(file, { fileMustExist: true, timeout: 5000 });
  try {
    if (statSync(file).size === 0) client.pragma('auto_vacuum = INCREMENTAL');
    client.pragma('journal_mode = WAL');
    client.pragma('foreign_keys = ON');
    client.pragma('wal_autocheckpoint = 4000');
    return client;
  } catch (error) {
    client.close();
    throw error;
  }
}

/** The way back when a new version spoils the data; the copy before the last update is enough. */
function keepCopy(file: string): void {
  const copy = `${file}.before-update`;
  copyFileSync(file, `${copy}.tmp`, constants.COPYFILE_FICLONE);
  renameSync(`${copy}.tmp`, copy);
}
