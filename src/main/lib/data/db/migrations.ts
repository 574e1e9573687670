import path from 'node:path';
import type Database from 'better-sqlite3';
import { readMigrationFiles, type MigrationMeta } from 'drizzle-orm/migrator';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { CodedError } from '#shared/errors.ts';
import { hasTable } from './table-contract.ts';

// The ledger has the format that drizzle's own tools read.
const createLedger = `CREATE TABLE IF NOT EXISTS __drizzle_migrations (
  id SERIAL PRIMARY KEY, hash text NOT NULL, created_at numeric)`;

const statementBreakpoint = '--> statement-breakpoint';

export interface Migration extends MigrationMeta {
  /** The hash that builds recorded whose files had Windows line endings. */
  windowsHash?: string;
}

/** Reads the migrations as they are with Unix line endings, however the files were checked out. */
export function readMigrations(migrationsFolder: string): Migration[] {
  return readMigrationFiles({ migrationsFolder }).map((migration) => {
    const text = migration.sql.join(statementBreakpoint).replaceAll('\r\n', '\n');
    return {
      ...migration,
      sql: text.split(statementBreakpoint),
      hash: sha256Hex(text),
      windowsHash: sha256Hex(text.replaceAll('\n', '\r\n')),
    };
  });
}

export function isApplied(
  { hash, windowsHash = hash }: Migration,
  appliedHashes: ReadonlySet<string>,
): boolean {
  return appliedHashes.has(hash) || appliedHashes.has(windowsHash);
}

/** Returns the folder of the migrations that ship with the application. */
export function getMigrationsPath(): string {
  return path.join(applicationDirectory(), 'resources/migrations');
}

interface AppliedSnapshot {
  appliedCount: number;
  /** The creation time of the newest applied migration, or null if there is none. */
  lastAppliedAt: number | null;
  appliedHashes: ReadonlySet<string>;
}

export function readAppliedSnapshot(client: Database.Database): AppliedSnapshot {
  const rows = hasTable(client, '__drizzle_migrations')
    ? client
        .prepare<[], { hash: string; createdAt: number }>(
          'SELECT hash, created_at AS createdAt FROM __drizzle_migrations ORDER BY created_at',
        )
        .all()
    : [];
  return {
    appliedCount: rows.length,
    lastAppliedAt: rows.length > 0 ? Number(rows.at(-1)!.createdAt) : null,
    appliedHashes: new Set(rows.map(({ hash }) => hash)),
  };
}

/**
 * Returns the migrations that the database lacks, in journal order. They are chosen by hash, because a merged
 * branch can bring a migration that is older than the last one applied.
 */
export function pendingMigrations(
  { appliedHashes }: AppliedSnapshot,
  migrations: readonly Migration[],
): Migration[] {
  return migrations.filter((migration) => !isApplied(migration, appliedHashes));
}

/** Returns whether the database has applied a migration that this build does not know. */
export function hasDivergedHistory(
  { appliedHashes }: AppliedSnapshot,
  migrations: readonly Migration[],
): boolean {
  const known = new Set(migrations.flatMap(({ hash, windowsHash = hash }) => [hash, windowsHash]));
  return [...appliedHashes].some((hash) => !known.has(hash));
}

/** Applies the migrations in one transaction. Throws and rolls back if they break a foreign key. */
export function applyMigrations(
  client: Database.Database,
  migrations: readonly MigrationMeta[],
): void {
  if (migrations.length === 0) return;
  // A migration may rebuild a table. With foreign keys on, dropping the old table would cascade to its children.
  // The pragma has no effect inside a transaction, so it is set here.
  client.pragma('foreign_keys = OFF');
  try {
    client.transaction(() => {
      client.exec(createLedger);
      const record = client.prepare(
        'INSERT INTO __drizzle_migrations (hash, created_at) VALUES (?, ?)',
      );
      for (const { sql, hash, folderMillis } of migrations) {
        client.exec(sql.join('\n'));
        record.run(hash, folderMillis);
      }
      const broken = client.pragma('foreign_key_check') as { table: string }[];
      if (broken.length > 0) {
        const tables = [...new Set(broken.map(({ table }) => table))];
        throw new CodedError('DATABASE_MIGRATION_BROKE_REFERENCES', {
          details: { kind: 'database', tables },
        });
      }
    })();
  } finally {
    client.pragma('foreign_keys = ON');
  }
}
