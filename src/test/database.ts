import { copyFileSync, existsSync, renameSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { type AppDatabase, closeDatabase, initDatabase } from '#main/lib/data/db/database.ts';
import { readMigrations } from '#main/lib/data/db/migrations.ts';
import { connectDatabase, openApplicationDatabase } from '#main/lib/data/db/open-database.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { whenFinished } from './finish.ts';
import { temporaryDirectory } from './temporary.ts';

export const migrationsFolder = path.resolve(import.meta.dirname, '../../resources/migrations');

/** Opens an empty, migrated main database, which `getDatabase` returns until the test ends. */
export function openTestDatabase(): AppDatabase {
  const file = path.join(temporaryDirectory(), 'test.db');
  copyFileSync(migratedTemplate(), file);
  const database = initDatabase({ consume: () => connectDatabase(file) });
  whenFinished(closeDatabase);
  return database;
}

/**
 * Returns a database file that is migrated once per set of migrations. Copying it is much faster than migrating.
 */
function migratedTemplate(): string {
  const state = sha256Hex(
    readMigrations(migrationsFolder)
      .map(({ hash }) => hash)
      .join(),
  );
  const template = path.join(tmpdir(), `nuvikwork-template-${state}.db`);
  if (existsSync(template)) return template;
  const file = path.join(temporaryDirectory(), 'template.db');
  writeFileSync(file, '');
  openApplicationDatabase(file, migrationsFolder).database.$client.close();
  renameSync(file, template);
  return template;
}
