import type Database from 'better-sqlite3';
import { readMigrationFiles, type MigrationMeta } from 'drizzle-orm/migrator';
import { CodedError } from '#shared/errors.ts';

// The ledger has the form that drizzle's own tools read.
const createLedger = `CREATE TABLE IF NOT EXISTS __drizzle_migrations (
  id SERIAL PRIMARY KEY, hash text NOT NULL, created_at numeric)`;

export function readMigrations(migrationsFolder: string): MigrationMeta[] {
  return readMigrationFiles({ migrationsFolder });
}

/** When the newest migration that this database has was made; undefined for a database without tables. */
export function lastMigration(client: Database.Database): number | undefined {
  const hasLedger = client
    .prepare(`SELECT 1 FROM sqlite_schema WHERE name = '__drizzle_migrations'`)
    .get();
  if (!hasLedger) return undefined;
  const newest = client.prepare('SELECT max(created_at) FROM __drizzle_migrations').pluck().get();
  return newest === null ? undefined : Number(newest);
}

export function pendingMigrations(
  client: Database.Database,
  migrations: readonly MigrationMeta[],
): MigrationMeta[] {
  const last = lastMigration(client) ?? -1;
  return migrations.filter(({ folderMillis }) => folderMillis > last);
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
