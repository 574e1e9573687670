import { existsSync, mkdirSync } from 'node:fs';
import path from 'node:path';
import Database from '#platform/system/sqlite.ts';
import type { AgentContent } from '#shared/messages/agent-content-records.ts';
import { AppDatabaseSchemaMismatchError } from '../database/agent-database.ts';

const CONTENT_DATABASE_FILE = 'host-content.db';
const busyTimeoutMs = 5000;

const CONTENT_SCHEMA_SQL = `
  CREATE TABLE IF NOT EXISTS content_resources (
    app_id TEXT NOT NULL,
    id TEXT NOT NULL,
    version TEXT NOT NULL,
    title TEXT NOT NULL,
    content_json TEXT NOT NULL,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    PRIMARY KEY (app_id, id)
  );
  CREATE TABLE IF NOT EXISTS session_content_references (
    session_id TEXT NOT NULL,
    app_id TEXT NOT NULL,
    content_id TEXT NOT NULL,
    reference_id TEXT NOT NULL UNIQUE,
    last_submitted_version TEXT,
    PRIMARY KEY (session_id, app_id, content_id),
    FOREIGN KEY (app_id, content_id) REFERENCES content_resources (app_id, id) ON DELETE CASCADE
  );
  CREATE INDEX IF NOT EXISTS session_content_references_content_idx
    ON session_content_references (app_id, content_id);
  CREATE TABLE IF NOT EXISTS session_content_snapshots (
    session_id TEXT NOT NULL UNIQUE,
    revision INTEGER NOT NULL,
    references_json TEXT NOT NULL,
    updated_at INTEGER NOT NULL
  );
`;

/** Tests whether any application has ever attached something. */
export function hasContentDatabase(dataDirectory: string): boolean {
  return existsSync(path.join(dataDirectory, CONTENT_DATABASE_FILE));
}

/** Opens the database of what applications attach to sessions. It drops the content of those whose data was removed. */
export function openContentDatabase(dataDirectory: string): Database.Database {
  mkdirSync(dataDirectory, { recursive: true, mode: 0o700 });
  const connection = new Database(path.join(dataDirectory, CONTENT_DATABASE_FILE));
  try {
    connection.pragma('journal_mode = WAL');
    connection.pragma(`busy_timeout = ${busyTimeoutMs}`);
    connection.pragma('foreign_keys = ON');
    connection.exec(CONTENT_SCHEMA_SQL);
    validateContentSchema(connection);
    const appIds = connection
      .prepare<[], string>('SELECT DISTINCT app_id FROM content_resources')
      .pluck()
      .all();
    for (const appId of appIds) {
      if (!existsSync(path.join(dataDirectory, appId))) removeApplication(connection, appId);
    }
    return connection;
  } catch (error) {
    connection.close();
    throw error;
  }
}

interface TableSchema {
  readonly name: string;
  /** The columns, indexes and foreign keys. */
  readonly features: ReadonlySet<string>;
}

let expectedSchema: readonly TableSchema[] | undefined;

/** Returns the tables of this version. */
export function expectedContentSchema(): readonly TableSchema[] {
  if (expectedSchema) return expectedSchema;
  const connection = new Database(':memory:');
  try {
    connection.exec(CONTENT_SCHEMA_SQL);
    return (expectedSchema = readTables(connection));
  } finally {
    connection.close();
  }
}

/** Throws if the database lacks something that this version needs. A newer version may have added to it. */
export function validateContentSchema(connection: Database.Database): void {
  const present = new Map(
    readTables(connection).map(({ name, features }) => [name.toLowerCase(), features]),
  );
  for (const { name, features } of expectedContentSchema()) {
    const found = present.get(name.toLowerCase());
    if (found && [...features].every((feature) => found.has(feature))) continue;
    throw new AppDatabaseSchemaMismatchError(`Content database schema is invalid: ${name}`);
  }
}

function readTables(connection: Database.Database): TableSchema[] {
  const names = connection
    .prepare<[], string>(
      String.raw`SELECT name FROM sqlite_schema
       WHERE type = 'table' AND name NOT LIKE 'sqlite\_%' ESCAPE '\' ORDER BY name`,
    )
    .pluck()
    .all();
  const features = connection
    .prepare<{ name: string }, string>(
      `SELECT 'column ' || lower(name) || ' ' || type FROM pragma_table_info(@name)
       UNION ALL
       SELECT 'index ' || "unique" || ' ' || (SELECT group_concat(name) FROM pragma_index_info(list.name))
       FROM pragma_index_list(@name) AS list
       UNION ALL
       SELECT 'foreign key ' || "from" || ' ' || "table" || ' ' || "to" || ' ' || on_delete
       FROM pragma_foreign_key_list(@name)`,
    )
    .pluck();
  return names.map((name) => ({ name, features: new Set(features.all({ name })) }));
}

export function removeApplication(connection: Database.Database, appId: string): void {
  connection
    .transaction(() => {
      const sessionIds = connection
        .prepare<[string], string>(
          'SELECT DISTINCT session_id FROM session_content_references WHERE app_id = ?',
        )
        .pluck()
        .all(appId);
      connection.prepare('DELETE FROM content_resources WHERE app_id = ?').run(appId);
      for (const sessionId of sessionIds) materializeSessionContent(connection, sessionId);
    })
    .immediate();
}

export interface ContentRow {
  readonly id: string;
  readonly version: string;
  readonly title: string;
  readonly content_json: string;
  readonly created_at: string;
  readonly updated_at: string;
}

export function contentFromRow(row: ContentRow): AgentContent {
  return {
    id: row.id,
    title: row.title,
    content: JSON.parse(row.content_json) as AgentContent['content'],
    version: row.version,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  };
}

/** Content that is attached to a session. */
export interface SessionContentReference {
  readonly referenceId: string;
  readonly appId: string;
  readonly content: AgentContent;
  /** True if the agent of the session does not have this version yet. */
  readonly pending: boolean;
}

/** Writes down what a session has attached now. Its revision and its time rise each time. */
export function materializeSessionContent(connection: Database.Database, sessionId: string): void {
  const rows = connection
    .prepare<
      [string],
      ContentRow & { app_id: string; reference_id: string; last_submitted_version: string | null }
    >(
      `SELECT resource.*, reference.reference_id, reference.last_submitted_version
       FROM session_content_references AS reference
       JOIN content_resources AS resource
         ON resource.app_id = reference.app_id AND resource.id = reference.content_id
       WHERE reference.session_id = ? ORDER BY reference.app_id, reference.content_id`,
    )
    .all(sessionId);
  const references = rows.map((row): SessionContentReference => ({
    referenceId: row.reference_id,
    appId: row.app_id,
    content: contentFromRow(row),
    pending: row.version !== row.last_submitted_version,
  }));
  connection
    .prepare(
      `INSERT INTO session_content_snapshots (session_id, revision, references_json, updated_at)
       VALUES (?, 1, ?, ?)
       ON CONFLICT (session_id) DO UPDATE SET
         revision = revision + 1,
         references_json = excluded.references_json,
         updated_at = max(updated_at + 1, excluded.updated_at)`,
    )
    .run(sessionId, JSON.stringify(references), Date.now());
}
