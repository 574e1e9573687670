import type Database from 'better-sqlite3';
import type { BetterSQLite3Database } from 'drizzle-orm/better-sqlite3';
import { CodedError } from '#shared/errors.ts';
import { type Synchronous, SynchronousOverride } from './synchronous-override.ts';

export type AppDatabase = BetterSQLite3Database & { $client: Database.Database };

/**
 * Hands over the connection that start-up opened after checking the ownership and format of the files. It can be
 * consumed once.
 */
interface PreparedDatabaseSession {
  /** Throws `CLAIM_DATABASE_SESSION_INVALID` if the session is outdated or was already consumed. */
  consume(): AppDatabase;
}

let current: AppDatabase | undefined;
const selected = new SynchronousOverride<AppDatabase>();

/** Installs the prepared connection as the main database. Later calls without a session return it. */
export function initDatabase(session?: PreparedDatabaseSession): AppDatabase {
  if (current && session) throw new CodedError('CLAIM_DATABASE_ALREADY_INITIALIZED');
  if (current) return current;
  if (!session) throw new CodedError('CLAIM_STARTUP_PREPARATION_REQUIRED');
  current = session.consume();
  return current;
}

/** Returns the handle that repository functions work on: by default the main database. */
export function getDatabase(): AppDatabase {
  const database = selected.value ?? current;
  if (!database) throw new CodedError('DATABASE_NOT_OPEN');
  return database;
}

/** Runs synchronous repository calls on another connection, such as that of a worker or of a file being imported. */
export function withDatabase<Result>(
  database: AppDatabase,
  work: () => Synchronous<Result>,
): Result {
  return selected.run(database, work);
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
 * Returns a prepared statement, cached per connection. Use it for hot queries, and the query builder for the
 * rest.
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

/** Runs synchronous `work` in a write transaction, or in a savepoint if a transaction is already open. */
export function writeTransaction<Result>(work: () => Result, database = getDatabase()): Result {
  // Takes the write lock up front: SQLite cannot wait for it when upgrading a read transaction.
  return runner(database).immediate(work) as Result;
}

/** Runs synchronous `work` on one consistent snapshot of the database. */
export function readTransaction<Result>(work: () => Result): Result {
  return runner(getDatabase()).deferred(work) as Result;
}

function runner({ $client }: AppDatabase): Runner {
  let known = runners.get($client);
  if (!known) runners.set($client, (known = $client.transaction((work: () => unknown) => work())));
  return known;
}
