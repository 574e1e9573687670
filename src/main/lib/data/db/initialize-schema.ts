import type Database from 'better-sqlite3';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { AppDatabase } from './database.ts';
import {
  applyMigrations,
  getMigrationsPath,
  pendingMigrations,
  readAppliedSnapshot,
  readMigrations,
} from './migrations.ts';
import { createQueryBuilder } from './query-builder.ts';
import {
  ensureKnowledgeBaseSchema,
  ensureMessagesFtsTable,
  ensureMessagesProjectionSchema,
  repairFutureActivity,
  repairLegacyAdmissionChatVersion,
} from './schema-repairs.ts';
import { assertContract, sessionNamespaceContract } from './session-namespace-contract.ts';
import { hasColumn, hasTable } from './table-contract.ts';

const log = createCategoryLogger('Database');

/** Configures a connection, brings its schema up to date and returns a handle over it. */
export function initializeDatabaseSchema(
  connection: Database.Database,
  migrationsPath = getMigrationsPath(),
): AppDatabase {
  let stage: 'connection' | 'migrations' | 'ensure' = 'connection';
  try {
    configureConnection(connection);
    log.info('Running migrations', { migrationsPath });
    stage = 'migrations';
    runMigrationsWithDiagnostics(connection, migrationsPath);
    stage = 'ensure';
    ensureKnowledgeBaseSchema(connection, log);
    if (hasColumn(connection, 'chats', 'last_round_started_at')) repairFutureActivity(connection);
    if (hasTable(connection, 'messages')) {
      ensureMessagesProjectionSchema(connection);
      ensureMessagesFtsTable(connection);
    }
    log.info('Migrations completed');
    return createQueryBuilder(connection);
  } catch (error) {
    const message = stage === 'ensure' ? 'DB ensure schema failed' : 'DB initialization failed';
    log.error(message, { stage, error });
    throw error;
  }
}

export function configureConnection(connection: Database.Database): void {
  connection.pragma('busy_timeout = 5000');
  // The mode can only be chosen before the first table, and setting it later would take the write lock.
  if (connection.pragma('page_count', { simple: true }) === 0) {
    connection.pragma('auto_vacuum = INCREMENTAL');
  }
  connection.pragma('journal_mode = WAL');
  connection.pragma('foreign_keys = ON');
  connection.pragma('wal_autocheckpoint = 4000');
  // The system caches the file too. SQLite would keep 16 MB after each large save.
  connection.pragma('cache_size = -4000');
  // Overwrites deleted text where that needs no further page to be written. `deleteChat` overwrites all of it.
  connection.pragma('secure_delete = FAST');
}

function runMigrationsWithDiagnostics(connection: Database.Database, migrationsPath: string): void {
  const applied = readAppliedSnapshot(connection);
  const { appliedCount, lastAppliedAt } = applied;
  if (repairLegacyAdmissionChatVersion(connection, lastAppliedAt)) {
    log.warn('Added the missing version column to chats', { lastAppliedAt });
  }
  const pending = pendingMigrations(applied, readMigrations(migrationsPath));
  if (pending.length > 0) {
    log.info('Applying pending migrations', { appliedCount, lastAppliedAt, count: pending.length });
    applyMigrations(connection, pending);
  }
  if (hasTable(connection, 'chats')) assertContract(connection, sessionNamespaceContract);
}
