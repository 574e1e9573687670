import { closeSync, existsSync, fsyncSync, openSync, renameSync, rmSync } from 'node:fs';
import Database from 'better-sqlite3';
import type { MigrationMeta } from 'drizzle-orm/migrator';
import { copyDatabaseFile, copyWithFirstPage, removeCopyWithFirstPage } from './first-page.ts';
import { applyMigrations } from './migrations.ts';

export interface DatabaseRecovery {
  /** The damaged database, as it was found. */
  keptFile: string;
  savedRows: number;
  /** The tables of which something could not be read. */
  incompleteTables: string[];
}

/** After so many failures in one table, what follows is taken as lost. */
const maxUnreadableRanges = 100_000;

/** Puts a new database in the place of a damaged one, with all that can still be read of it. */
export function recoverDatabase(
  file: string,
  migrations: readonly MigrationMeta[],
): DatabaseRecovery {
  const keptFile = `${file}.damaged-${new Date().toISOString().replaceAll(/\D/g, '')}`;
  copyDatabaseFile(file, keptFile);

  const newFile = `${file}.recovering`;
  rmSync(newFile, { force: true });
  const client = new Database(newFile);
  let saved: Omit<DatabaseRecovery, 'keptFile'>;
  try {
    client.pragma('auto_vacuum = INCREMENTAL');
    client.pragma('synchronous = OFF');
    saved = copyReadable(client, keptFile, migrations);
  } finally {
    client.close();
    removeCopyWithFirstPage(keptFile);
  }
  syncFile(newFile);
  renameSync(newFile, recoveredFile(file));
  finishRecovery(file);
  return { keptFile, ...saved };
}

/** Before each opening too: a recovery may have been cut off between two of these steps. */
export function finishRecovery(file: string): void {
  if (!existsSync(recoveredFile(file))) return;
  // The old log must be gone first, or it would be taken for that of the new file.
  for (const suffix of ['-wal', '-shm']) rmSync(file + suffix, { force: true });
  renameSync(recoveredFile(file), file);
}

const recoveredFile = (file: string) => `${file}.recovered`;

function copyReadable(
  client: Database.Database,
  damagedFile: string,
  migrations: readonly MigrationMeta[],
): Omit<DatabaseRecovery, 'keptFile'> {
  const applied = attachDamaged(client, damagedFile);
  // The tables as the damaged file has them; the next opening brings both up to date.
  const sameTables = migrations.filter(({ hash }) => applied?.has(hash));
  applyMigrations(client, sameTables.length > 0 ? sameTables : migrations);
  if (applied === undefined) {
    const hasIt = client.prepare(`SELECT 1 FROM pragma_database_list WHERE name = 'damaged'`).get();
    if (hasIt) client.exec('DETACH damaged');
    attachDamaged(client, copyWithFirstPage(client, damagedFile));
  }
  client.pragma('foreign_keys = OFF');
  const tables = client
    .prepare<[], string>(
      `SELECT name FROM main.sqlite_schema WHERE type = 'table'
       AND name NOT LIKE 'sqlite_%' AND name NOT LIKE 'messages_fts%' AND name NOT LIKE '\\_\\_%' ESCAPE '\\'`,
    )
    .pluck()
    .all();
  const incompleteTables: string[] = [];
  let savedRows = 0;
  // Not in one transaction: after the first damaged page, SQLite reads nothing more in it.
  for (const table of tables) {
    const { saved, isWhole } = copyTable(client, table);
    savedRows += saved;
    if (!isWhole) incompleteTables.push(table);
  }
  client.transaction(() => {
    restoreLostParents(client);
    dropBrokenReferences(client);
  })();
  return { savedRows, incompleteTables };
}

/** Answers its migrations; undefined when not even its list of tables can be read. */
function attachDamaged(client: Database.Database, file: string): Set<string> | undefined {
  try {
    client.prepare('ATTACH ? AS damaged').run(file);
    const hashes = client
      .prepare<[], string>('SELECT hash FROM damaged.__drizzle_migrations')
      .pluck()
      .all();
    return new Set(hashes);
  } catch {
    return undefined;
  }
}

function copyTable(client: Database.Database, table: string): { saved: number; isWhole: boolean } {
  let saved = 0;
  let failures = 0;
  try {
    const columns = columnNames(client, 'main', table);
    const readable = new Set(columnNames(client, 'damaged', table));
    // It is newer than the file.
    if (readable.size === 0) return { saved, isWhole: true };
    const list = columns.filter((column) => readable.has(column)).join(', ');
    const copy = client.prepare(
      `INSERT OR IGNORE INTO main."${table}" (${list})
       SELECT ${list} FROM damaged."${table}" WHERE rowid BETWEEN ? AND ?`,
    );
    const copyRange = (first: number, last: number): void => {
      if (failures > maxUnreadableRanges) return;
      try {
        saved += copy.run(first, last).changes;
      } catch {
        failures += 1;
        if (first >= last) return;
        const middle = Math.floor((first + last) / 2);
        copyRange(first, middle);
        copyRange(middle + 1, last);
      }
    };
    copyRange(1, lastRowId(client, table));
  } catch {
    failures += 1;
  }
  return { saved, isWhole: failures === 0 };
}

function columnNames(client: Database.Database, schema: string, table: string): string[] {
  const columns = client.pragma(`${schema}.table_info("${table}")`) as { name: string }[];
  return columns.map(({ name }) => `"${name}"`);
}

function lastRowId(client: Database.Database, table: string): number {
  try {
    const last = client.prepare(`SELECT max(rowid) FROM damaged."${table}"`).pluck().get();
    return Number(last ?? 0);
  } catch {
    // More than any table here will ever have; what is empty costs a few failures at most.
    return 2 ** 32;
  }
}

/** Messages outlive the rows of their conversation, which make up a tiny part of the file. */
function restoreLostParents(client: Database.Database): void {
  client.exec(`
    INSERT INTO sub_chats (id, chat_id, created_at, updated_at)
      SELECT sub_chat_id, chat_id, min(created_at), max(updated_at) FROM messages
      WHERE sub_chat_id NOT IN (SELECT id FROM sub_chats) GROUP BY sub_chat_id;
    -- Whose a lost chat was is certain only where one person uses the application.
    INSERT INTO chats (id, identity_key, created_at, updated_at)
      SELECT chat_id,
        (SELECT CASE WHEN count(DISTINCT identity_key) = 1 THEN max(identity_key) END FROM chats),
        min(created_at), max(updated_at) FROM sub_chats
      WHERE chat_id NOT IN (SELECT id FROM chats) GROUP BY chat_id;
  `);
}

function dropBrokenReferences(client: Database.Database): void {
  interface Violation {
    table: string;
    rowid: number;
    fkid: number;
  }
  const violations = client.pragma('foreign_key_check') as Violation[];
  for (const { table, rowid, fkid } of violations) {
    const keys = client.pragma(`foreign_key_list("${table}")`) as { id: number; from: string }[];
    const column = keys.find(({ id }) => id === fkid)?.from;
    const { changes } = client
      .prepare(`UPDATE OR IGNORE "${table}" SET "${column}" = NULL WHERE rowid = ?`)
      .run(rowid);
    // Where the column may not be empty, the row means nothing without its parent.
    if (changes === 0) client.prepare(`DELETE FROM "${table}" WHERE rowid = ?`).run(rowid);
  }
}

function syncFile(file: string): void {
  const descriptor = openSync(file, 'r+');
  fsyncSync(descriptor);
  closeSync(descriptor);
}
