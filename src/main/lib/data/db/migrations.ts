import path from 'node:path';
import type Database from 'better-sqlite3';
import { readMigrationFiles, type MigrationMeta } from 'drizzle-orm/migrator';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { CodedError } from '#shared/errors.ts';

// The ledger has the form that drizzle's own tools read.
const createLedger = `CREATE TABLE IF NOT EXISTS __drizzle_migrations (
  id SERIAL PRIMARY KEY, hash text NOT NULL, created_at numeric)`;

export function readMigrations(migrationsFolder: string): MigrationMeta[] {
  return readMigrationFiles({ migrationsFolder });
}

/** The migrations that ship with the application. */
export function getMigrationsPath(): string {
  return path.join(applicationDirectory(), 'resources/migrations');
}

interface AppliedSnapshot {
  appliedCount: number;
  /** When the newest of them was made; null for a database without tables. */
  lastAppliedAt: number | null;
  appliedHashes: ReadonlySet<string>;
}

export function readAppliedSnapshot(client: Database.Database): AppliedSnapshot {
  const hasLedger = client
    .prepare(`SELECT 1 FROM sqlite_schema WHERE name = '__drizzle_migrations'`)
    .get();
  const rows = hasLedger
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

export function pendingMigrations(
  { lastAppliedAt }: AppliedSnapshot,
  migrations: readonly MigrationMeta[],
): MigrationMeta[] {
  return migrations.filter(({ folderMillis }) => folderMillis > (lastAppliedAt ?? -1));
}

/**
 * Between releases the migrations may be written anew. A developer's database then has another first one, and no
 * later one can follow it.
 */
export function hasOtherHistory(
  { appliedCount, appliedHashes }: AppliedSnapshot,
  migrations: readonly MigrationMeta[],
): boolean {
  return appliedCount > 0 && !appliedHashes.has(migrations[0]?.hash ?? '');
}

/** Applies all of them or none. */
export function applyMigrations(
  client: Database.Database,
  migrations: readonly MigrationMeta[],
): void {
  if (migrations.length === 0) return;
  // A migration may rebuild a table. With the keys on, dropping the old one would delete every row that
  // refers to it, and inside a transaction the keys cannot be switched.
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
