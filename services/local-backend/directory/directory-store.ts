import { mkdirSync } from 'node:fs';
import path from 'node:path';
import Database from '#platform/system/sqlite.ts';
import {
  type DirectoryRow,
  idOfReport,
  type ReportItem,
  type ReportReceipt,
  type SidebarPreferences,
  toMicroseconds,
} from '#shared/device-sync/metadata-api.ts';

const schema = `
  CREATE TABLE IF NOT EXISTS entries (
    identityId TEXT NOT NULL, deviceId TEXT NOT NULL, type TEXT NOT NULL, id TEXT NOT NULL,
    version INTEGER NOT NULL, updatedAt TEXT NOT NULL, row TEXT,
    PRIMARY KEY (identityId, deviceId, type, id)
  ) WITHOUT ROWID;
  CREATE TABLE IF NOT EXISTS preferences (identityId TEXT PRIMARY KEY, value TEXT NOT NULL) WITHOUT ROWID;
  CREATE TABLE IF NOT EXISTS answers (
    identityId TEXT NOT NULL, key TEXT NOT NULL, value TEXT NOT NULL, createdAt INTEGER NOT NULL,
    PRIMARY KEY (identityId, key)
  ) WITHOUT ROWID;
`;

/** The place of projects that belong to no computer. */
const cloud = '';
/** A computer that was off repeats its commands when it is back. */
const answerDays = 30;

interface StoredEntry {
  version: number;
  updatedAt: string;
}

/** Keeps the entries that the computers report, and what belongs to the directory itself: its projects and the sort modes. */
export class DirectoryStore {
  readonly #database: Database.Database;
  /** What `list` has returned, until something changes. */
  readonly #lists = new Map<string, readonly DirectoryRow[]>();
  readonly #statements = new Map<string, Database.Statement<[Record<string, unknown>]>>();

  /** Without a folder, nothing is written to disk. */
  constructor(folder?: string) {
    if (folder !== undefined) mkdirSync(folder, { recursive: true, mode: 0o700 });
    this.#database = new Database(folder ? path.join(folder, 'directory.sqlite') : ':memory:');
    this.#database.pragma('journal_mode = WAL');
    this.#database.exec(schema);
  }

  close(): void {
    this.#database.close();
  }

  /**
   * Takes over the entries that are newer than the stored ones. A deleted entry keeps its version, so that a late report
   * does not bring it back.
   */
  report(identityId: string, deviceId: string, items: readonly ReportItem[]): ReportReceipt[] {
    return this.#write(() =>
      items.map((item) => {
        const { type, updated_at: updatedAt } = item;
        const key = { identityId, deviceId, type, id: idOfReport(item) };
        const version = toMicroseconds(updatedAt) ?? 0;
        const [held] = this.#all<StoredEntry>(
          `SELECT version, updatedAt FROM entries
           WHERE identityId = $identityId AND deviceId = $deviceId AND type = $type AND id = $id`,
          key,
        );
        if (held && held.version > version)
          return { type, id: key.id, result: 'ignored', accepted_updated_at: held.updatedAt };
        if (held?.version !== version)
          this.#put(key, version, updatedAt, item.action === 'delete' ? null : toRow(item));
        return { type, id: key.id, result: 'applied', accepted_updated_at: updatedAt };
      }),
    );
  }

  /** Returns all entries of the computers, and the projects of the directory itself. */
  list(identityId: string): readonly DirectoryRow[] {
    let rows = this.#lists.get(identityId);
    if (!rows) {
      const query = 'SELECT row FROM entries WHERE identityId = $identityId AND row IS NOT NULL';
      const found = this.#all<{ row: string }>(query, { identityId });
      rows = found.map(({ row }) => JSON.parse(row) as DirectoryRow);
      this.#lists.set(identityId, rows);
    }
    return rows;
  }

  /** Returns a page of what a computer has reported, ordered by id. */
  listOfDevice(
    identityId: string,
    deviceId: string,
    type: string,
    { after, limit }: { after: string; limit: number },
  ): DirectoryRow[] {
    return this.#all<{ row: string }>(
      `SELECT row FROM entries WHERE identityId = $identityId AND deviceId = $deviceId AND type = $type
         AND id > $after AND row IS NOT NULL ORDER BY id LIMIT $limit`,
      { identityId, deviceId, type, after, limit },
    ).map(({ row }) => JSON.parse(row) as DirectoryRow);
  }

  removeDevice(identityId: string, deviceId: string): void {
    this.#lists.delete(identityId);
    this.#run('DELETE FROM entries WHERE identityId = $identityId AND deviceId = $deviceId', {
      identityId,
      deviceId,
    });
  }

  /** Stores or deletes a project of the directory itself. */
  putProject(identityId: string, id: string, row: DirectoryRow | null, updatedAt: string): void {
    const key = { identityId, deviceId: cloud, type: 'session_project', id };
    this.#put(key, toMicroseconds(updatedAt) ?? 0, updatedAt, row);
  }

  readPreferences(identityId: string): SidebarPreferences {
    const [row] = this.#all<{ value: string }>(
      'SELECT value FROM preferences WHERE identityId = $identityId',
      { identityId },
    );
    return row ? (JSON.parse(row.value) as SidebarPreferences) : {};
  }

  writePreferences(identityId: string, preferences: SidebarPreferences): void {
    this.#run('INSERT OR REPLACE INTO preferences VALUES ($identityId, $value)', {
      identityId,
      value: JSON.stringify(preferences),
    });
  }

  /** Carries out a command in one transaction. A repeat with the same key gets the first answer. */
  once<Answer>(identityId: string, key: string | undefined, command: () => Answer): Answer {
    if (key === undefined) return this.#write(command);
    return this.#write(() => {
      const [known] = this.#all<{ value: string }>(
        'SELECT value FROM answers WHERE identityId = $identityId AND key = $key',
        { identityId, key },
      );
      if (known) return JSON.parse(known.value) as Answer;
      const answer = command();
      const createdAt = Date.now();
      const value = JSON.stringify(answer);
      const answered = { identityId, key, value, createdAt };
      this.#run('INSERT INTO answers VALUES ($identityId, $key, $value, $createdAt)', answered);
      this.#run('DELETE FROM answers WHERE createdAt < $oldest', {
        oldest: createdAt - answerDays * 24 * 60 * 60 * 1000,
      });
      return answer;
    });
  }

  #put(
    key: { identityId: string },
    version: number,
    updatedAt: string,
    row: DirectoryRow | null,
  ): void {
    this.#lists.delete(key.identityId);
    this.#run(
      `INSERT OR REPLACE INTO entries
       VALUES ($identityId, $deviceId, $type, $id, $version, $updatedAt, $row)`,
      { ...key, version, updatedAt, row: row && JSON.stringify(row) },
    );
  }

  #write<Result>(work: () => Result): Result {
    return this.#database.transaction(work).immediate();
  }

  #all<Row>(query: string, parameters: Record<string, unknown>): Row[] {
    return this.#prepare(query).all(parameters) as Row[];
  }

  #run(query: string, parameters: Record<string, unknown>): void {
    this.#prepare(query).run(parameters);
  }

  #prepare(query: string): Database.Statement<[Record<string, unknown>]> {
    let statement = this.#statements.get(query);
    if (!statement) {
      statement = this.#database.prepare<[Record<string, unknown>]>(query);
      this.#statements.set(query, statement);
    }
    return statement;
  }
}

function toRow(item: ReportItem): DirectoryRow {
  const { type, device_id, metadata, pinned, created_at, updated_at } = item;
  const common = {
    source: 'desktop',
    device_id,
    metadata,
    pinned,
    created_at,
    updated_at,
  } as const;
  if (item.type === 'session_project')
    return { type, id: item.session_project_id, name: item.session_project_name, ...common };
  const { session_project_id, archived_at, session_type, session_status, extra_data } = item;
  return {
    type,
    id: item.session_id,
    name: item.session_title,
    ...common,
    session_project_id,
    archived_at,
    session_type,
    ...(session_status && { session_status }),
    ...(extra_data && { extra_data }),
  };
}
