import type Database from 'better-sqlite3';
import type { BetterSQLite3Database } from 'drizzle-orm/better-sqlite3';
import { CodedError } from '#shared/errors.ts';

export type AppDatabase = BetterSQLite3Database & { $client: Database.Database };

/**
 * Proves that the start-up owns the files and knows their format. Only it may have the main database
 * opened, with `openApplicationDatabase`, and it hands the connection over once.
 */
export interface PreparedDatabaseSession {
  /** Fails with "CLAIM_DATABASE_SESSION_INVALID" when the session no longer fits or was used before. */
  consume(): AppDatabase;
}

let current: AppDatabase | undefined;

/** Makes the prepared database the one that everybody uses; later calls without a session return it. */
export function initDatabase(session?: PreparedDatabaseSession): AppDatabase {
  if (current && session) throw new CodedError('CLAIM_DATABASE_ALREADY_INITIALIZED');
  if (current) return current;
  if (!session) throw new CodedError('CLAIM_STARTUP_PREPARATION_REQUIRED');
  current = session.consume();
  return current;
}

export function getDatabase(): AppDatabase {
  if (!current) throw new CodedError('DATABASE_NOT_OPEN');
  return current;
}

export function isDatabaseOpen(): boolean {
  return current !== undefined;
}

export function closeDatabase(): void {
  current?.$client.close();
  current = undefined;
}

type Parameters = Record<string, string | number | null>;
const statements = new WeakMap<Database.Database, Map<string, Database.Statement>>();

/**
 * The statement for a hot query, compiled once for the life of the connection. Others are written with the
 * query builder.
 */
export function prepared<Row = unknown>(query: string): Database.Statement<[Parameters], Row> {
  const { $client } = getDatabase();
  let known = statements.get($client);
  if (!known) statements.set($client, (known = new Map()));
  let statement = known.get(query);
  if (!statement) known.set(query, (statement = $client.prepare(query)));
  return statement as Database.Statement<[Parameters], Row>;
}

type Runner = Database.Transaction<(work: () => unknown) => unknown>;
const runners = new WeakMap<Database.Database, Runner>();

/** All that the work writes, or nothing. It must not wait; inside another transaction it is a part of it. */
export function writeTransaction<Result>(work: () => Result): Result {
  // The lock is taken first: one that has read cannot wait for another connection to finish writing.
  return runner().immediate(work) as Result;
}

/** Everything that the work reads is of one moment. */
export function readTransaction<Result>(work: () => Result): Result {
  return runner().deferred(work) as Result;
}

function runner(): Runner {
  const { $client } = getDatabase();
  let known = runners.get($client);
  if (!known) runners.set($client, (known = $client.transaction((work: () => unknown) => work())));
  return known;
}
