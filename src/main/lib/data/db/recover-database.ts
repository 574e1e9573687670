import {
  closeSync,
  existsSync,
  fsyncSync,
  openSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import Database from '#platform/system/sqlite.ts';
import { rebuildInteriorPages } from './interior-pages.ts';
import { damagedCopy, incompleteCopy } from './kept-copies.ts';
import { restoreLostParents } from './lost-parents.ts';
import { repairCutMessages } from './lost-pieces.ts';
import { applyMigrations, isApplied, type Migration } from './migrations.ts';
import {
  copyDatabaseFile,
  copyWithNewSchema,
  copyWithPages,
  removeRepairedCopy,
} from './repaired-copy.ts';

export interface DatabaseRecovery {
  /** The path of an unchanged copy of the original file. */
  keptFile: string;
  savedRows: number;
  /** The tables whose data could not be copied completely. */
  incompleteTables: string[];
}

interface Column {
  name: string;
  notnull: number;
  dflt_value: string | null;
}

type ChooseMigrations = (appliedHashes: ReadonlySet<string> | undefined) => readonly Migration[];

/** Exceeds any real row id. Bisecting the empty ranges costs only a few failed reads. */
const beyondAllRows = 2 ** 32;
/** The rest of a table is given up after this many failed reads. */
const maxUnreadableRanges = 100_000;
/** The limit for a table that has shown no readable row. Its only page is probably lost. */
const maxRangesWithoutRow = 500;

/** Replaces a damaged database with a new one that holds all its readable rows. */
export function recoverDatabase(file: string, migrations: readonly Migration[]): DatabaseRecovery {
  return replaceDatabase(file, (applied) => {
    // The new file gets the damaged file's schema version; opening it applies the remaining migrations.
    const known = migrations.filter((migration) => applied && isApplied(migration, applied));
    return known.length > 0 ? known : migrations;
  });
}

/** Replaces a database with one that has the schema of `migrations` and all rows that fit into it. */
export function rebuildDatabase(file: string, migrations: readonly Migration[]): DatabaseRecovery {
  return replaceDatabase(file, () => migrations);
}

function replaceDatabase(file: string, chooseMigrations: ChooseMigrations): DatabaseRecovery {
  let keptFile = damagedCopy(file);
  copyDatabaseFile(file, keptFile);

  const newFile = `${file}.recovering`;
  rmSync(newFile, { force: true });
  // SQLite would create a file that other users of the computer can read.
  writeFileSync(newFile, '', { mode: statSync(file).mode });
  const client = new Database(newFile);
  let saved: Omit<DatabaseRecovery, 'keptFile'>;
  try {
    client.pragma('auto_vacuum = INCREMENTAL');
    client.pragma('synchronous = OFF');
    saved = copyReadable(client, keptFile, chooseMigrations);
  } finally {
    client.close();
    removeRepairedCopy(keptFile);
  }
  if (saved.incompleteTables.length > 0) {
    const copy = incompleteCopy(keptFile);
    // The log stays beside a file that SQLite could not open.
    if (existsSync(`${keptFile}-wal`)) renameSync(`${keptFile}-wal`, `${copy}-wal`);
    renameSync(keptFile, copy);
    keptFile = copy;
  }
  syncFile(newFile);
  renameSync(newFile, recoveredFile(file));
  finishRecovery(file);
  return { keptFile, ...saved };
}

/** Moves a finished replacement into place. It also runs before each open, in case a recovery was interrupted. */
export function finishRecovery(file: string): void {
  if (!existsSync(recoveredFile(file))) return;
  // SQLite would otherwise apply the old write-ahead log to the new file.
  for (const suffix of ['-wal', '-shm']) rmSync(file + suffix, { force: true });
  renameSync(recoveredFile(file), file);
}

const recoveredFile = (file: string) => `${file}.recovered`;

function copyReadable(
  client: Database.Database,
  damagedFile: string,
  chooseMigrations: ChooseMigrations,
): Omit<DatabaseRecovery, 'keptFile'> {
  const applied = attachDamaged(client, damagedFile);
  applyMigrations(client, chooseMigrations(applied));
  if (applied === undefined) {
    const isAttached = client
      .prepare(`SELECT 1 FROM pragma_database_list WHERE name = 'damaged'`)
      .get();
    if (isAttached) client.exec('DETACH damaged');
    attachDamaged(client, copyWithNewSchema(client, damagedFile));
  }
  repairInteriorPages(client, damagedFile);
  client.pragma('foreign_keys = OFF');
  const tables = listDataTables(client, 'main');
  const incompleteTables = findUnknownTablesWithRows(client, tables);
  let savedRows = 0;
  // Each copy is its own transaction, because SQLite fails all reads in a transaction after a corrupt page.
  for (const table of tables) {
    const { saved, isComplete } = copyTable(client, table);
    savedRows += saved;
    if (!isComplete) incompleteTables.push(table);
  }
  restoreLostParents(client);
  repairCutMessages(client);
  client.transaction(() => dropBrokenReferences(client))();
  return { savedRows, incompleteTables };
}

/** Attaches the damaged file and returns its migration hashes, or undefined if its schema is unreadable. */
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

/** Attaches a copy with new interior pages instead, if some were lost. */
function repairInteriorPages(client: Database.Database, damagedFile: string): void {
  const attached = client
    .prepare<[], string>(`SELECT file FROM pragma_database_list WHERE name = 'damaged'`)
    .pluck()
    .get();
  if (!attached) return;
  try {
    // The latest pages are in the log.
    client.pragma('damaged.wal_checkpoint(TRUNCATE)');
    const pages = rebuildInteriorPages(attached);
    if (pages.size === 0) return;
    client.exec('DETACH damaged');
    attachDamaged(client, copyWithPages(damagedFile, pages));
  } catch {
    // The disk may have no space for a copy. The other pages can still be read.
    attachDamaged(client, attached);
  }
}

function listDataTables(client: Database.Database, schema: 'main' | 'damaged'): string[] {
  return client
    .prepare<[], string>(`SELECT name FROM ${schema}.sqlite_schema WHERE type = 'table'`)
    .pluck()
    .all()
    .filter((name) => !/^(?:sqlite_|messages_fts|__)/.test(name));
}

/** The new schema has no place for these rows, so they remain only in the kept file. */
function findUnknownTablesWithRows(client: Database.Database, known: readonly string[]): string[] {
  try {
    return listDataTables(client, 'damaged').filter(
      (table) =>
        !known.includes(table) && client.prepare(`SELECT 1 FROM damaged.${quote(table)}`).get(),
    );
  } catch {
    // The list of tables is unreadable; copying the known ones reports that.
    return [];
  }
}

function copyTable(
  client: Database.Database,
  table: string,
): { saved: number; isComplete: boolean } {
  let saved = 0;
  let failures = 0;
  try {
    const oldNames = readColumns(client, 'damaged', table).map(({ name }) => name);
    // The table was added after the file was written.
    if (oldNames.length === 0) return { saved, isComplete: true };
    const columns = readColumns(client, 'main', table).filter(({ name }) =>
      oldNames.includes(name),
    );
    const copy = client.prepare(
      `INSERT OR IGNORE INTO main."${table}" (${columns.map(({ name }) => quote(name)).join(', ')})
       SELECT ${columns.map(toSourceValue).join(', ')} FROM damaged."${table}" WHERE rowid BETWEEN ? AND ?`,
    );
    const last = findLastRowId(client, table);
    const copyRange = (first: number, end: number): void => {
      const isHopeless = last === undefined && saved === 0;
      if (failures > (isHopeless ? maxRangesWithoutRow : maxUnreadableRanges)) return;
      try {
        saved += copy.run(first, end).changes;
      } catch {
        failures += 1;
        if (first >= end) return;
        const middle = Math.floor((first + end) / 2);
        copyRange(first, middle);
        copyRange(middle + 1, end);
      }
    };
    copyRange(1, last ?? beyondAllRows);
    const dropped = oldNames.filter((old) => !columns.some(({ name }) => name === old));
    if (failures === 0 && hasUncopiedData(client, table, saved, dropped)) failures += 1;
  } catch {
    failures += 1;
  }
  return { saved, isComplete: failures === 0 };
}

function readColumns(client: Database.Database, schema: string, table: string): Column[] {
  return client.pragma(`${schema}.table_info("${table}")`) as Column[];
}

/** An older schema may allow NULL where the new one has a default. The row must not be lost over that. */
function toSourceValue({ name, notnull, dflt_value }: Column): string {
  return notnull && dflt_value !== null ? `coalesce(${quote(name)}, ${dflt_value})` : quote(name);
}

/** Returns whether a constraint rejected rows, or a column that no longer exists held values. */
function hasUncopiedData(
  client: Database.Database,
  table: string,
  savedRows: number,
  droppedColumns: readonly string[],
): boolean {
  const count = (expression: string) =>
    client
      .prepare<[], number>(`SELECT count(${expression}) FROM damaged."${table}" NOT INDEXED`)
      .pluck()
      .get()!;
  return count('rowid') > savedRows || droppedColumns.some((column) => count(quote(column)) > 0);
}

function quote(identifier: string): string {
  return `"${identifier.replaceAll('"', '""')}"`;
}

/** Returns undefined if the end of the table is unreadable, and no index names its last row either. */
function findLastRowId(client: Database.Database, table: string): number | undefined {
  const indexes = client.pragma(`main.index_list("${table}")`) as { name: string }[];
  for (const source of ['', ...indexes.map(({ name }) => `INDEXED BY ${quote(name)}`)]) {
    try {
      const query = `SELECT max(rowid) FROM damaged."${table}" ${source}`;
      return Number(client.prepare(query).pluck().get() ?? 0);
    } catch {
      // The next index may be intact.
    }
  }
  return undefined;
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
    // The reference cannot be set to NULL, so the row is useless without its parent.
    if (changes === 0) client.prepare(`DELETE FROM "${table}" WHERE rowid = ?`).run(rowid);
  }
}

function syncFile(file: string): void {
  const descriptor = openSync(file, 'r+');
  fsyncSync(descriptor);
  closeSync(descriptor);
}
