import { randomUUID } from 'node:crypto';
import { mkdir, realpath, rm } from 'node:fs/promises';
import path from 'node:path';
import Database from '#platform/system/sqlite.ts';
import { CodedError } from '#shared/errors.ts';
import { BatchError } from './batch-errors.ts';

interface StoredRecord {
  ordinal: number;
  payload: string;
}

/**
 * Creates a spool in the directory, which is created if it is missing. Only the user can read the spool. If the process is
 * killed, `removeUnfinishedWrites` finds it by its name.
 */
export async function openBatchSpool(parentDirectory: string): Promise<BatchSpool> {
  await mkdir(parentDirectory, { recursive: true, mode: 0o700 });
  const parent = await realpath(parentDirectory);
  const directory = path.join(parent, `batch-spool-${randomUUID()}.tmp`);
  await mkdir(directory, { mode: 0o700 });
  try {
    return new BatchSpool(directory);
  } catch (error) {
    await rm(directory, { recursive: true, force: true });
    throw error;
  }
}

/** Holds the intermediate records of a large operation in lists on disk, so that they need no memory. */
export class BatchSpool implements AsyncDisposable {
  readonly directory: string;
  readonly #database: Database.Database;
  readonly #append: Database.Statement<[list: number, payload: string]>;
  readonly #next: Database.Statement<[list: number, after: number], StoredRecord>;
  readonly #lists = new Map<string, { id: number; count: number }>();

  constructor(directory: string) {
    this.directory = directory;
    this.#database = new Database(path.join(directory, 'spool.sqlite'));
    // Nobody reads the file after a crash, so all records are written in one transaction that is never committed.
    this.#database.exec(`PRAGMA journal_mode = OFF; PRAGMA synchronous = OFF;
      BEGIN;
      CREATE TABLE records (ordinal INTEGER PRIMARY KEY, list INTEGER NOT NULL, payload TEXT NOT NULL);
      CREATE INDEX records_list ON records (list)`);
    this.#append = this.#database.prepare('INSERT INTO records (list, payload) VALUES (?, ?)');
    this.#next = this.#database.prepare(
      'SELECT ordinal, payload FROM records WHERE list = ? AND ordinal > ? ORDER BY ordinal LIMIT 1',
    );
  }

  append(list: string, record: unknown): void {
    let known = this.#lists.get(list);
    if (!known) this.#lists.set(list, (known = { id: this.#lists.size, count: 0 }));
    this.#append.run(known.id, JSON.stringify(record));
    known.count += 1;
  }

  count(list: string): number {
    return this.#lists.get(list)?.count ?? 0;
  }

  /** Returns the list's records in their order. They can be iterated again, and only one is in memory at a time. */
  entries<Entry>(list: string): Iterable<Entry> {
    return { [Symbol.iterator]: () => this.#read<Entry>(list) };
  }

  /** Removes the spool. Throws `BATCH_SPOOL_PATH_CHANGED` and removes nothing if a link has taken the directory's place. */
  async [Symbol.asyncDispose](): Promise<void> {
    if (!this.#database.open) return;
    this.#database.close();
    if ((await realpath(this.directory)) !== this.directory) {
      throw new BatchError('BATCH_SPOOL_PATH_CHANGED');
    }
    await rm(this.directory, { recursive: true, force: true, maxRetries: 3 });
  }

  *#read<Entry>(list: string): Generator<Entry> {
    const known = this.#lists.get(list);
    if (!known) return;
    let after = 0;
    for (;;) {
      const record = this.#next.get(known.id, after);
      if (!record) return;
      yield parse(record) as Entry;
      after = record.ordinal;
    }
  }
}

function parse({ payload, ordinal }: StoredRecord): unknown {
  try {
    return JSON.parse(payload);
  } catch (cause) {
    const message = `Normalized row JSON is corrupt: payload#${ordinal}`;
    throw new CodedError('BATCH_SPOOL_CORRUPTED', { message, cause });
  }
}
