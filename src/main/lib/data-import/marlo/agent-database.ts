import { setImmediate } from 'node:timers/promises';
import type Database from 'better-sqlite3';
import { isDatabaseDamage } from '#main/lib/data/db/damage.ts';
import { DataImportDomainError } from '#main/lib/data/imports/import-lock.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import {
  type DatabaseSnapshot,
  openDatabaseSnapshot,
  toSourceDatabaseError,
} from '../foreign-data/database-snapshot.ts';
import { listColumns } from '../foreign-data/read-rows.ts';

const requiredTables = ['spark_session', 'spark_session_message'];
const rowsPerStep = 5000;
const log = createCategoryLogger('MarloImport');

/** A private copy of Marlo's database, in which `import_messages` lists the messages of each session with their sizes. */
export interface MarloSnapshot extends DatabaseSnapshot {
  /** False if the file is damaged and some messages are lost. */
  isComplete: boolean;
}

/** Throws a `DataImportDomainError` if the database cannot be read or has another structure. */
export async function createMarloDatabaseSnapshot(
  databasePath: string,
  signal?: AbortSignal,
): Promise<MarloSnapshot> {
  const snapshot = await openDatabaseSnapshot(databasePath, { signal });
  try {
    const { database } = snapshot;
    const missing = requiredTables.filter((table) => listColumns(database, table).length === 0);
    if (missing.length > 0) {
      log.warn('Marlo database schema is incompatible', { databasePath, missing });
      throw new DataImportDomainError({ code: 'SOURCE_DATABASE_INCOMPATIBLE', missing });
    }
    return { ...snapshot, isComplete: await indexMessages(database, signal) };
  } catch (error) {
    await snapshot[Symbol.asyncDispose]();
    throw toSourceDatabaseError(error, databasePath);
  }
}

/** Returns null if the database cannot be read or is none of Marlo's. */
export async function inspectAgentDatabase(
  databasePath: string,
  signal?: AbortSignal,
): Promise<{ hasMessages: boolean } | null> {
  try {
    await using snapshot = await openDatabaseSnapshot(databasePath, { signal });
    const query = snapshot.database.prepare('SELECT 1 FROM spark_session_message LIMIT 1');
    return { hasMessages: query.get() !== undefined };
  } catch {
    signal?.throwIfAborted();
    return null;
  }
}

/**
 * Marlo's table has no index by session, so reading each conversation from it would take minutes. An ordinary index would
 * be built in one step, during which windows would stand still. Returns false if some messages are unreadable.
 */
async function indexMessages(database: Database.Database, signal?: AbortSignal): Promise<boolean> {
  database.exec(`CREATE TABLE import_messages (session_id, seq, message, bytes,
    PRIMARY KEY (session_id, seq, message)) WITHOUT ROWID`);
  const findEnd = database
    .prepare<[number, number], number | null>(
      `SELECT max(message) FROM (SELECT rowid AS message FROM spark_session_message WHERE rowid > ?
        ORDER BY rowid LIMIT ?)`,
    )
    .pluck();
  const bytes = ['contents', 'tool_uses', 'tool_results'].map(
    (column) => `coalesce(octet_length(${column}), 0)`,
  );
  const copy = database.prepare(
    `INSERT INTO import_messages SELECT coalesce(session_id, ''), coalesce(seq, 0), rowid, ${bytes.join(' + ')}
      FROM spark_session_message WHERE rowid > ? AND rowid <= ?`,
  );
  let isComplete = true;
  let limit = rowsPerStep;
  for (let start = Number.MIN_SAFE_INTEGER; ;) {
    signal?.throwIfAborted();
    try {
      const last = findEnd.get(start, limit) as number | null;
      if (last === null) return isComplete;
      copy.run(start, last);
      start = last;
      limit = rowsPerStep;
    } catch (error) {
      if (!isDatabaseDamage(error)) throw error;
      isComplete = false;
      // Smaller steps come closer to the damaged page, which is then skipped.
      if (limit === 1) start = findReadable(start, (after) => findEnd.get(after, 1));
      limit = Math.max(1, Math.floor(limit / 10));
    }
    await setImmediate();
  }
}

/** Returns a row id after the damaged part that follows `start`. */
function findReadable(start: number, read: (after: number) => unknown): number {
  let damaged = start;
  let readable = Number.MAX_SAFE_INTEGER;
  while (readable - damaged > 1) {
    const middle = damaged + Math.floor((readable - damaged) / 2);
    try {
      read(middle);
      readable = middle;
    } catch (error) {
      if (!isDatabaseDamage(error)) throw error;
      damaged = middle;
    }
  }
  return readable;
}
