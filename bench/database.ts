import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { closeDatabase, initDatabase } from '#main/lib/data/db/database.ts';
import { openApplicationDatabase } from '#main/lib/data/db/open-database.ts';
import { runWithTestIdentity } from '#test/identity.ts';

const migrations = path.resolve(import.meta.dirname, '../resources/migrations');

/** Runs `work` with a new main database and a signed-in identity. */
export async function withBenchDatabase(
  work: (file: string) => void | Promise<void>,
): Promise<void> {
  const folder = mkdtempSync(path.join(tmpdir(), 'nuvikwork-bench-'));
  const file = path.join(folder, 'main.db');
  try {
    writeFileSync(file, '');
    openBenchDatabase(file);
    await runWithTestIdentity(() => work(file));
  } finally {
    closeDatabase();
    rmSync(folder, { recursive: true, force: true });
  }
}

export function openBenchDatabase(file: string): void {
  const { database } = openApplicationDatabase(file, migrations);
  initDatabase({ consume: () => database });
}
