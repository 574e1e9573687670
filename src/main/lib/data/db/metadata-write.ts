import type Database from 'better-sqlite3';
import { inArray, like, or } from 'drizzle-orm';
import type { SQLiteUpdateConfig } from 'drizzle-orm/sqlite-core';
import type { Dispose } from '#shared/async/disposable.ts';
import { appSettings } from '../settings/schema.ts';
import { projectSettingPrefix } from '../settings/setting-keys.ts';
import { getDatabase, writeTransaction } from './database.ts';

/** The tables that the user's other devices follow. All writes to them go through this file. */
type MetadataTable = 'appSettings' | 'chats' | 'subChats' | 'localProjects' | 'scheduledTasks';

type Row = Record<string, unknown>;

/**
 * Hears of each change inside its transaction, so what it records stands or falls with the change. Settings
 * come as `key`, `previousValue` and `value`. `before` holds the rows of an update that moved or removed
 * something.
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

let observer: MetadataObserver | undefined;
const writeGenerations = new Map<MetadataTable, number>();

/** Grows with each write to the table: whoever keeps something made of its rows can tell that it may be old. */
export function getMetadataWriteGeneration(table: MetadataTable): number {
  return writeGenerations.get(table) ?? 0;
}

export function observeMetadataWrites(next: MetadataObserver): Dispose {
  observer = next;
  return () => {
    if (observer === next) observer = undefined;
  };
}

/** Answers how many rows changed. */
export function runMetadataWrite(table: MetadataTable, statement: WriteStatement): number {
  if (observer) return write(table, statement, () => statement.returning().all()).length;
  bumpGeneration(table);
  return statement.run().changes;
}

/** For a statement that ends in `returning()`. */
export function allMetadataWrite<Written extends Row>(
  table: MetadataTable,
  statement: { all(): Written[] },
): Written[] {
  return write(table, statement, () => statement.all());
}

export function getMetadataWrite<Written extends Row>(
  table: MetadataTable,
  statement: { all(): Written[] },
): Written | undefined {
  return allMetadataWrite(table, statement)[0];
}

/** For SQL that the query builder cannot say. The work answers the rows that it has changed. */
export function rawMetadataWrite<Written extends Row>(
  table: MetadataTable,
  work: (connection: Database.Database) => Written[],
): Written[] {
  return write(table, undefined, () => work(getDatabase().$client));
}

function write<Written extends Row>(
  table: MetadataTable,
  statement: unknown,
  work: () => Written[],
): Written[] {
  bumpGeneration(table);
  if (!observer) return work();
  return writeTransaction(() => {
    const settings = table === 'appSettings' ? readSidebarSettings() : undefined;
    const before = readRowsBefore(statement);
    const rows = work();
    const changes = settings ? settingChanges(rows, settings) : rows;
    if (changes.length > 0) observer?.(table, changes, before);
    return rows;
  });
}

function bumpGeneration(table: MetadataTable): void {
  writeGenerations.set(table, getMetadataWriteGeneration(table) + 1);
}

/** Other devices must learn what a row was when its owner, its place or its state changes. */
const tellingColumns = [
  'identityKey',
  'sessionNamespace',
  'ext',
  'chatId',
  'archivedAt',
  'deletedAt',
];

function readRowsBefore(statement: unknown): Row[] {
  // The builder has no public way to ask what it will do.
  const config = (statement as { config?: Partial<SQLiteUpdateConfig> } | undefined)?.config;
  const { set, table, where } = config ?? {};
  if (!set || !table || !tellingColumns.some((column) => column in set)) return [];
  return getDatabase().select().from(table).where(where).all();
}

function readSidebarSettings(): Map<unknown, string> {
  const rows = getDatabase()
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

function settingChanges(rows: readonly Row[], previous: ReadonlyMap<unknown, string>): Row[] {
  const keys = rows.map(({ key }) => String(key));
  const stored = getDatabase()
    .select()
    .from(appSettings)
    .where(inArray(appSettings.key, keys))
    .all();
  const current = new Map<unknown, string>(stored.map(({ key, value }) => [key, value]));
  return keys
    .map((key) => ({
      key,
      previousValue: previous.get(key) ?? null,
      value: current.get(key) ?? null,
    }))
    .filter(({ previousValue, value }) => previousValue !== value);
}
