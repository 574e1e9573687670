import { existsSync, mkdirSync } from 'node:fs';
import path from 'node:path';
import Database from '#platform/system/sqlite.ts';
import { getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { pathManager } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { errorMessage } from '#shared/errors.ts';
import { DEFAULT_AGENT_NAME } from '../store/awareness-paths.ts';
import { AwarenessIdentityContext } from '../store/identity-context.ts';

export type MemoryDb = Database.Database;

/** The trigram tokenizer finds any part of a text, also in languages without spaces between the words. */
const MEMORY_INDEX_CONFIG = { ftsTokenizer: 'trigram' };

const log = createCategoryLogger('MemoryIndex');
const handles = new Map<string, MemoryDb>();
const owners = new WeakMap<MemoryDb, AwarenessIdentityContext>();

/** Returns the file of an agent's index. It is a cache, so it lies apart from the memory itself. */
export function getDbPath(agentName = DEFAULT_AGENT_NAME, directory?: string): string {
  const getCache = () =>
    pathManager.getSdkResourceDir('cache', getChatIdentityScope()?.identityKey);
  return path.join(directory ?? path.join(getCache(), 'memory-index'), `${agentName}.db`);
}

/** Returns the open index of an agent of the current identity. Creates it if it does not exist. */
export function getMemoryDb(agentName = DEFAULT_AGENT_NAME, directory?: string): MemoryDb {
  businessAdmission.assertAvailable();
  const dbPath = getDbPath(agentName, directory);
  const identity = new AwarenessIdentityContext();
  const cached = handles.get(dbPath);
  if (cached) {
    if (existsSync(dbPath) && owners.get(cached)?.matches(identity)) return cached;
    log.warn('Cached memory db file missing on disk, reopening', { dbPath, agentName });
    closeMemoryDb(dbPath);
  }
  mkdirSync(path.dirname(dbPath), { recursive: true, mode: 0o700 });
  const db = new Database(dbPath);
  try {
    db.pragma('journal_mode = WAL');
    db.pragma('busy_timeout = 5000');
    // The index can be built again, so a commit need not wait for the disk.
    db.pragma('synchronous = OFF');
    // What the user deletes must not stay readable in the file.
    db.pragma('secure_delete = ON');
    initializeMemoryIndexSchema(db);
  } catch (error) {
    db.close();
    throw error;
  }
  owners.set(db, identity);
  handles.set(dbPath, db);
  log.info('Memory index database opened', { dbPath, agentName });
  return db;
}

export function closeMemoryDb(dbPath: string): void {
  const db = handles.get(dbPath);
  handles.delete(dbPath);
  try {
    db?.close();
  } catch (error) {
    log.warn('Failed to close stale memory db handle', { error: errorMessage(error) });
  }
}

/** Closes the indexes of all agents and identities. */
export function closeMemoryDbs(): void {
  for (const dbPath of Array.from(handles.keys())) closeMemoryDb(dbPath);
}

export function initializeMemoryIndexSchema(db: MemoryDb): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS meta (key TEXT PRIMARY KEY, value TEXT NOT NULL);
    CREATE TABLE IF NOT EXISTS files (
      path TEXT PRIMARY KEY, hash TEXT NOT NULL, mtime INTEGER NOT NULL, size INTEGER NOT NULL
    );
    CREATE TABLE IF NOT EXISTS chunks (
      id TEXT PRIMARY KEY, path TEXT NOT NULL, start_line INTEGER NOT NULL, end_line INTEGER NOT NULL,
      hash TEXT NOT NULL, text TEXT NOT NULL, updated_at INTEGER NOT NULL
    );
    CREATE INDEX IF NOT EXISTS idx_chunks_path ON chunks (path);`);
  ensureMemoryIndexFts(db);
  // Lists the indexed terms, to find words that are shorter than a trigram.
  db.exec(
    'CREATE VIRTUAL TABLE IF NOT EXISTS temp.chunk_terms USING fts5vocab(main, chunks_fts, instance)',
  );
}

/** Creates the full-text table. Returns false if it exists. */
export function ensureMemoryIndexFts(db: MemoryDb): boolean {
  const exists = db.prepare("SELECT 1 FROM sqlite_master WHERE name = 'chunks_fts'").get();
  if (exists) return false;
  db.exec(`CREATE VIRTUAL TABLE chunks_fts USING fts5(
    text, id UNINDEXED, path UNINDEXED, start_line UNINDEXED, end_line UNINDEXED,
    tokenize = '${MEMORY_INDEX_CONFIG.ftsTokenizer} case_sensitive 0')`);
  return true;
}
