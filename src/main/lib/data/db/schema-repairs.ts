import type Database from 'better-sqlite3';
import type { CategoryLogger } from '#shared/logger.ts';
import { hasColumn, hasTable } from './table-contract.ts';

/** The time of the first migration. Every history since then should have the `version` column. */
const LEGACY_ADMISSION_MIGRATION_AT = 1_798_276_656_532;

/** The columns of `messages` that can be added to existing rows, with their definitions. */
const projectionColumns = {
  metadata: 'text',
  searchable_text: 'text',
  search_status: "text DEFAULT 'ready' NOT NULL",
};

const createKnowledgeBases = `
  CREATE TABLE knowledge_bases (id text NOT NULL, identity_key text NOT NULL, owner_id text NOT NULL,
    title text DEFAULT '' NOT NULL, auto_search integer DEFAULT false NOT NULL,
    source text DEFAULT 'owned' NOT NULL, PRIMARY KEY (identity_key, id))`;

/** The columns of `knowledge_bases` that can be added to existing rows, with their definitions. */
const KNOWLEDGE_BASE_SCHEMA_COLUMNS = {
  title: "text DEFAULT '' NOT NULL",
  auto_search: 'integer DEFAULT false NOT NULL',
  source: "text DEFAULT 'owned' NOT NULL",
};

// The triggers avoid OR IGNORE, because the conflict clause of the firing statement would override it.
const createSearchIndex = `
  CREATE VIRTUAL TABLE IF NOT EXISTS messages_fts USING fts5(searchable_text, content = '',
    contentless_delete = 1, tokenize = 'unicode61 remove_diacritics 2');
  CREATE TABLE IF NOT EXISTS messages_fts_progress (indexed_row_id integer NOT NULL);
  CREATE TABLE IF NOT EXISTS messages_fts_outdated (row_id integer PRIMARY KEY NOT NULL);
  CREATE TRIGGER IF NOT EXISTS messages_fts_updated AFTER UPDATE OF searchable_text ON messages
  WHEN new.searchable_text IS NOT old.searchable_text BEGIN
    INSERT INTO messages_fts_outdated SELECT new.row_id
    WHERE NOT EXISTS (SELECT 1 FROM messages_fts_outdated WHERE row_id = new.row_id);
  END;
  CREATE TRIGGER IF NOT EXISTS messages_fts_deleted AFTER DELETE ON messages BEGIN
    INSERT INTO messages_fts_outdated SELECT old.row_id
    WHERE NOT EXISTS (SELECT 1 FROM messages_fts_outdated WHERE row_id = old.row_id);
  END;`;

/** Adds `chats.version` to a history that got the admissions table without it. Returns whether it did. */
export function repairLegacyAdmissionChatVersion(
  connection: Database.Database,
  lastAppliedAt: number | null,
): boolean {
  if (lastAppliedAt === null || lastAppliedAt < LEGACY_ADMISSION_MIGRATION_AT) return false;
  if (!hasTable(connection, 'scheduled_task_admissions')) return false;
  if (hasColumn(connection, 'chats', 'version')) return false;
  connection.exec('ALTER TABLE `chats` ADD `version` integer DEFAULT 0;');
  return true;
}

/** Restores the table of notebooks. Its rows are copies, which the next synchronisation brings back. */
export function ensureKnowledgeBaseSchema(
  connection: Database.Database,
  log: Pick<CategoryLogger, 'warn'>,
): void {
  if (!hasTable(connection, 'knowledge_bases')) {
    log.warn('knowledge_bases table missing, applying fallback CREATE TABLE');
    connection.exec(createKnowledgeBases);
    return;
  }
  for (const [column, definition] of Object.entries(KNOWLEDGE_BASE_SCHEMA_COLUMNS)) {
    if (hasColumn(connection, 'knowledge_bases', column)) continue;
    log.warn('Knowledge base schema column missing, applying fallback migration', { column });
    connection.exec(`ALTER TABLE knowledge_bases ADD ${column} ${definition}`);
  }
}

export function ensureMessagesProjectionSchema(connection: Database.Database): void {
  for (const [column, definition] of Object.entries(projectionColumns)) {
    if (!hasColumn(connection, 'messages', column)) {
      connection.exec(`ALTER TABLE messages ADD ${column} ${definition}`);
    }
  }
}

/** A task that was used while the clock was ahead would stay above all others until the clock catches up. */
export function repairFutureActivity(connection: Database.Database): void {
  const isAhead = 'last_round_started_at > unixepoch() + 60';
  // An update would take the write lock even if there is nothing to change.
  if (!connection.prepare(`SELECT 1 FROM chats WHERE ${isAhead}`).get()) return;
  connection.exec(`UPDATE chats SET last_round_started_at = unixepoch() WHERE ${isAhead}`);
}

/** Restores the search index if one of its tables or triggers is missing. It is then refilled in the background. */
export function ensureMessagesFtsTable(connection: Database.Database): void {
  const required = [
    'messages_fts',
    'messages_fts_progress',
    'messages_fts_outdated',
    'messages_fts_updated',
    'messages_fts_deleted',
  ];
  const find = connection.prepare('SELECT 1 FROM sqlite_schema WHERE name = ?');
  if (required.every((name) => find.get(name))) return;
  connection.transaction(() => {
    connection.exec(createSearchIndex);
    clearSearchIndex(connection);
  })();
}

/** Empties the search index and marks every message as not indexed. Call it inside a transaction. */
export function clearSearchIndex(connection: Database.Database): void {
  connection.exec(`
    INSERT INTO messages_fts (messages_fts) VALUES ('delete-all');
    DELETE FROM messages_fts_outdated;
    DELETE FROM messages_fts_progress;
    INSERT INTO messages_fts_progress VALUES (0);`);
}
