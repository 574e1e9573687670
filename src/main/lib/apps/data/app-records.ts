import { mkdirSync } from 'node:fs';
import path from 'node:path';
import Database from '#platform/system/sqlite.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { isDisplayText } from '#shared/apps/structure.ts';
import { isRecord } from '#shared/json.ts';

const maxKeyLength = 256;
const defaultQuotaBytes = 50 * 1024 * 1024;

const schema = `
  PRAGMA journal_mode = WAL;
  PRAGMA synchronous = NORMAL;
  CREATE TABLE IF NOT EXISTS records (
    key TEXT PRIMARY KEY,
    value TEXT NOT NULL,
    revision INTEGER NOT NULL
  ) STRICT;
`;

const sizeQuery = `
  SELECT coalesce(sum(length(CAST(key AS BLOB)) + length(CAST(value AS BLOB))), 0) AS size FROM records
`;

export interface AppRecord {
  /** Null if there is no such record, or if it was deleted. */
  readonly value: unknown;
  /** Rises with each change, also when the record is deleted. 0 stands for one that was never written. */
  readonly revision: number;
}

/**
 * The records of one application and identity: JSON values under keys, in a file of their own. The application's
 * processes read and write them at the same time, so each write names the revision that it changes.
 */
export class AppRecords {
  readonly #database: Database.Database;
  readonly #quotaBytes: number;
  readonly #onChange: (key: string, value: unknown) => void;
  /** Adding it up anew for each write would take longer the more there is. */
  #usedBytes: number;

  constructor(
    directory: string,
    onChange: (key: string, value: unknown) => void,
    quotaBytes = defaultQuotaBytes,
  ) {
    mkdirSync(directory, { recursive: true, mode: 0o700 });
    this.#database = new Database(path.join(directory, 'records.db'));
    this.#database.exec(schema);
    this.#quotaBytes = quotaBytes;
    this.#onChange = onChange;
    this.#usedBytes = this.#database.prepare<[], { size: number }>(sizeQuery).get()!.size;
  }

  close(): void {
    this.#database.close();
  }

  /** Serves the capability "data" of application code. */
  handle(operation: string, payload: unknown): AppRecord {
    const { key, value, expectedRevision } = isRecord(payload) ? payload : {};
    if (!isDisplayText(key, maxKeyLength)) {
      const message = `A key is a text of 1 to ${maxKeyLength} characters`;
      throw new AgentCapabilityError('INVALID_REQUEST', message, { param: 'key' });
    }
    if (operation === 'read') return this.read(key);
    if (operation === 'write' && typeof expectedRevision === 'number') {
      return this.write(key, value, expectedRevision);
    }
    throw new AgentCapabilityError('INVALID_REQUEST', `Unknown request: data.${operation}`);
  }

  read(key: string): AppRecord {
    const row = this.#find(key);
    return row
      ? { value: JSON.parse(row.value), revision: row.revision }
      : { value: null, revision: 0 };
  }

  /** Replaces a record. A value of null deletes it. */
  write(key: string, value: unknown, expectedRevision: number): AppRecord {
    const text = JSON.stringify(value ?? null);
    let added = 0;
    const revision = this.#database
      .transaction(() => {
        const current = this.#find(key);
        if ((current?.revision ?? 0) !== expectedRevision) {
          throw new AgentCapabilityError(
            'REVISION_CONFLICT',
            `"${key}" has changed in the meantime`,
          );
        }
        added = Buffer.byteLength(text) - Buffer.byteLength(current?.value ?? '');
        if (!current) added += Buffer.byteLength(key);
        if (added > 0 && this.#usedBytes + added > this.#quotaBytes) {
          const limit = `${Math.round(this.#quotaBytes / 1024 / 1024)} MB`;
          throw new AgentCapabilityError(
            'STORAGE_UNAVAILABLE',
            `The application has used the ${limit} that it may store`,
          );
        }
        const next = expectedRevision + 1;
        this.#database
          .prepare('INSERT OR REPLACE INTO records (key, value, revision) VALUES (?, ?, ?)')
          .run(key, text, next);
        return next;
      })
      .immediate();
    this.#usedBytes += added;
    this.#onChange(key, value ?? null);
    return { value: value ?? null, revision };
  }

  #find(key: string): { value: string; revision: number } | undefined {
    return this.#database
      .prepare<[string], { value: string; revision: number }>(
        'SELECT value, revision FROM records WHERE key = ?',
      )
      .get(key);
  }
}
