import type Database from 'better-sqlite3';
import { inArray, like, or } from 'drizzle-orm';
import type { SQLiteUpdateConfig } from 'drizzle-orm/sqlite-core';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { appSettings } from '../settings/schema.ts';
import { type AppDatabase, writeTransaction } from './database.ts';

/** The tables that sync to the user's other devices. All writes to them go through this file. */
type MetadataTable = 'appSettings' | 'chats' | 'subChats' | 'localProjects' | 'scheduledTasks';

type Row = Record<string, unknown>;

/** The prefix of each identity's sidebar layout and project order, which sync with its tasks. */
export const projectSettingPrefix = '__localProjectIdentity:';

/**
 * Called inside the transaction of each change, so what it records commits or rolls back with the change.
 * Settings rows have `key`, `previousValue` and `value`. `before` holds the old rows of an update that sets a
 * watched column.
 */
export type MetadataObserver = (
  table: MetadataTable,
  rows: readonly Row[],
  before: readonly Row[],
) => void;

interface WriteStatement {
  run(): { changes: number };
  returning(): { all(): Row[] };
}

interface ConnectionState {
  observer?: MetadataObserver;
  /** The tasks that were written since the last announcement. */
  writtenTaskIds: Set<string>;
  generations: Map<MetadataTable, number>;
}

/** Sync needs the old row when one of these columns changes, to tell who could see it before. */
const watchedColumns = [
  'identityKey',
  'sessionNamespace',
  'ext',
  'chatId',
  'archivedAt',
  'deletedAt',
];

const tasksWritten = new Emitter<readonly string[]>();

/** Fires after a commit with the ids of the tasks whose rows, or those of their conversations, have changed. */
export const onTasksWritten = tasksWritten.on;

const states = new WeakMap<Database.Database, ConnectionState>();

/** Returns a counter that grows with each write to the table. Caches compare it to detect stale entries. */
export function getMetadataWriteGeneration(database: AppDatabase, table: MetadataTable): number {
  return stateOf(database).generations.get(table) ?? 0;
}

/** Registers the observer of a connection, replacing any earlier one. */
export function observeMetadataWrites(database: AppDatabase, observer: MetadataObserver): Dispose {
  const state = stateOf(database);
  state.observer = observer;
  return () => {
    if (state.observer === observer) state.observer = undefined;
  };
}

/** Runs a statement that was built on `database` and returns the number of changed rows. */
export function runMetadataWrite(
  database: AppDatabase,
  table: MetadataTable,
  statement: WriteStatement,
): { changes: number } {
  if (stateOf(database).observer || taskIdColumns[table]) {
    const rows = write(database, table, statement, () => statement.returning().all());
    return { changes: rows.length };
  }
  bumpGeneration(database, table);
  return statement.run();
}

/** Runs a statement that ends in `returning()` and returns all its rows. */
export function allMetadataWrite<Written extends Row>(
  database: AppDatabase,
  table: MetadataTable,
  statement: { all(): Written[] },
): Written[] {
  return write(database, table, statement, () => statement.all());
}

/** Runs a statement that ends in `returning()` and returns its first row. */
export function getMetadataWrite<Written extends Row>(
  database: AppDatabase,
  table: MetadataTable,
  statement: { all(): Written[] },
): Written | undefined {
  return allMetadataWrite(database, table, statement)[0];
}

/** Runs SQL that the query builder cannot express. `work` must return the rows that it changed. */
export function rawMetadataWrite<Written extends Row>(
  database: AppDatabase,
  table: MetadataTable,
  work: (connection: Database.Database) => Written[],
): Written[] {
  return write(database, table, undefined, () => work(database.$client));
}

function write<Written extends Row>(
  database: AppDatabase,
  table: MetadataTable,
  statement: unknown,
  work: () => Written[],
): Written[] {
  bumpGeneration(database, table);
  const { observer } = stateOf(database);
  if (!observer) return announce(database, table, work());
  return writeTransaction(() => {
    const settings = table === 'appSettings' ? readSidebarSettings(database) : undefined;
    const before = readRowsBefore(database, statement);
    const rows = work();
    const changes = settings ? settingChanges(database, rows, settings) : rows;
    if (changes.length > 0) observer(table, changes, before);
    return announce(database, table, rows);
  }, database);
}

/** Names the column with the id of the task. */
const taskIdColumns: Partial<Record<MetadataTable, string>> = { chats: 'id', subChats: 'chatId' };

/** Transactions are synchronous, so the next microtask comes after the commit, and joins what was written until then. */
function announce<Written extends Row>(
  database: AppDatabase,
  table: MetadataTable,
  rows: Written[],
): Written[] {
  const column = taskIdColumns[table];
  if (column === undefined || rows.length === 0) return rows;
  const { writtenTaskIds } = stateOf(database);
  if (writtenTaskIds.size === 0) {
    queueMicrotask(() => {
      const ids = [...writtenTaskIds];
      writtenTaskIds.clear();
      tasksWritten.emit(ids);
    });
  }
  for (const row of rows) writtenTaskIds.add(String(row[column]));
  return rows;
}

function stateOf({ $client }: AppDatabase): ConnectionState {
  let state = states.get($client);
  if (!state) states.set($client, (state = { generations: new Map(), writtenTaskIds: new Set() }));
  return state;
}

function bumpGeneration(database: AppDatabase, table: MetadataTable): void {
  stateOf(database).generations.set(table, getMetadataWriteGeneration(database, table) + 1);
}

function readRowsBefore(database: AppDatabase, statement: unknown): Row[] {
  // The query builder has no public API for inspecting a statement.
  const config = (statement as { config?: Partial<SQLiteUpdateConfig> } | undefined)?.config;
  const { set, table, where } = config ?? {};
  if (!set || !table || !watchedColumns.some((column) => column in set)) return [];
  return database.select().from(table).where(where).all();
}

function readSidebarSettings(database: AppDatabase): Map<unknown, string> {
  const rows = database
    .select()
    .from(appSettings)
    .where(
      or(
        inArray(appSettings.key, ['sidebarTaskLayout', 'sidebarProjectOrder']),
        like(appSettings.key, `${projectSettingPrefix}%`),
      ),
    )
    .all();
  return new Map(rows.map(({ key, value }) => [key, value]));
}

function settingChanges(
  database: AppDatabase,
  rows: readonly Row[],
  previous: ReadonlyMap<unknown, string>,
): Row[] {
  const keys = rows.map(({ key }) => String(key));
  const stored = database.select().from(appSettings).where(inArray(appSettings.key, keys)).all();
  const current = new Map<unknown, string>(stored.map(({ key, value }) => [key, value]));
  return keys
    .map((key) => ({
      key,
      previousValue: previous.get(key) ?? null,
      value: current.get(key) ?? null,
    }))
    .filter(({ previousValue, value }) => previousValue !== value);
}
