import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import path from 'node:path';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { isMemoryFileName } from '#shared/memory/memory-files.ts';
import { readAwarenessFile } from '../store/awareness-files.ts';
import { resolveEditableAwarenessFile } from '../store/file-paths.ts';
import {
  DEFAULT_AGENT_NAME,
  getAwarenessDir,
  getLocalMemoryDirectory,
} from '../store/awareness-paths.ts';
import { AwarenessIdentityContext } from '../store/identity-context.ts';
import { findChunks, type MemorySearchHit } from './find-chunks.ts';
import {
  listIndexedFiles,
  performFullReindex,
  removeMissingFiles,
  updateIndex,
} from './index-files.ts';
import { closeMemoryDb, getDbPath, getMemoryDb, type MemoryDb } from './memory-db.ts';

export type MemoryFileRead =
  | { error: string }
  | { path: string; content: string; from: number; totalLines: number };

const defaultMaxResults = 8;

const log = createCategoryLogger('MemorySearch');
const instances = new Map<string, MemorySearchService>();

/** Searches one agent's memory. The index is brought up to date before a search, not when memory changes. */
export class MemorySearchService {
  readonly agentName: string;
  readonly identity = new AwarenessIdentityContext();
  readonly #queue = new KeyedMutex();
  /** "all" also finds files that were added, edited or deleted outside the application. */
  #dirty: Set<string> | 'all' = 'all';
  #db: MemoryDb | undefined;

  constructor(agentName = DEFAULT_AGENT_NAME) {
    this.agentName = agentName;
  }

  /** Returns the agent's service for the identity that calls. */
  static getInstance(agentName = DEFAULT_AGENT_NAME): MemorySearchService {
    const known = instances.get(agentName);
    if (known?.identity.matches(new AwarenessIdentityContext())) return known;
    const service = new MemorySearchService(agentName);
    instances.set(agentName, service);
    return service;
  }

  /** Notes that the file has changed, or that any file may have. The next search indexes it. */
  markDirty(file?: string): void {
    if (file === undefined) this.#dirty = 'all';
    else if (this.#dirty !== 'all') this.#dirty.add(file);
  }

  async ensureIndexReady(): Promise<void> {
    await this.#queue.run('index', async () => {
      const db = getMemoryDb(this.agentName);
      // A new handle may belong to a new, empty database.
      if (db !== this.#db) this.#dirty = 'all';
      this.#db = db;
      const dirty = this.#dirty;
      this.#dirty = new Set();
      try {
        await this.#update(db, dirty);
      } catch (error) {
        this.#dirty = 'all';
        throw error;
      }
    });
  }

  /** Brings an existing index up to date and removes deleted text from its file. */
  async eraseDeletedText(): Promise<void> {
    if (!existsSync(getDbPath(this.agentName))) return;
    await this.ensureIndexReady();
    this.identity.assertCurrent();
    // The write-ahead log still holds the earlier pages.
    getMemoryDb(this.agentName).pragma('wal_checkpoint(TRUNCATE)');
  }

  async search(
    query: string,
    options: { maxResults?: number; minScore?: number } = {},
  ): Promise<{ results: MemorySearchHit[] }> {
    const { maxResults = defaultMaxResults, minScore = 0 } = options;
    const find = async (): Promise<MemorySearchHit[]> => {
      await this.ensureIndexReady();
      this.identity.assertCurrent();
      const limit = Math.max(1, Math.trunc(maxResults));
      return findChunks(getMemoryDb(this.agentName), query, { maxResults: limit, minScore });
    };
    try {
      return { results: await find() };
    } catch (error) {
      if (!isDamaged(error)) throw error;
      await safeRebuildIndex(this.agentName);
      return { results: await find() };
    }
  }

  /** Reads a memory file, or `lines` lines of it beginning with line `from`. Other files are refused. */
  async getFile(file: string, from = 1, lines?: number): Promise<MemoryFileRead> {
    const name = this.#findReadableName(file);
    if (name === undefined) return { error: `Not a memory file: ${file}` };
    const { content, sizeBytes } = await readAwarenessFile(name, this.agentName);
    if (sizeBytes === 0) return { error: `The memory file is empty or does not exist: ${name}` };
    const all = content.split('\n');
    const start = Math.max(1, Math.trunc(from));
    const end = lines === undefined ? undefined : start - 1 + Math.max(1, Math.trunc(lines));
    const selected = all.slice(start - 1, end).join('\n');
    return { path: name, content: selected, from: start, totalLines: all.length };
  }

  close(): void {
    this.#db = undefined;
    closeMemoryDb(getDbPath(this.agentName));
  }

  async #update(db: MemoryDb, dirty: Set<string> | 'all'): Promise<void> {
    if (dirty !== 'all') {
      await updateIndex(db, Array.from(dirty), this.agentName);
      return;
    }
    const files = await listIndexedFiles(this.agentName);
    removeMissingFiles(db, files);
    await updateIndex(db, files, this.agentName);
  }

  #findReadableName(file: string): string | undefined {
    try {
      const directories = [
        getAwarenessDir(this.agentName),
        getLocalMemoryDirectory(this.agentName),
      ];
      const { relative } = resolveEditableAwarenessFile(file, directories[0]!, directories[1]!);
      const isNote = /^[^./][^/]*\.md$/.test(relative);
      return isNote || isMemoryFileName(relative) ? relative : undefined;
    } catch {
      return undefined;
    }
  }
}

function isDamaged(error: unknown): boolean {
  return /^SQLITE_(?:CORRUPT|NOTADB|ERROR)/.test(errorCode(error) ?? '');
}

/** Indexes all of an agent's memory again. If the index is damaged, it is deleted and created anew. */
export async function safeRebuildIndex(agentName?: string): Promise<void> {
  const service = MemorySearchService.getInstance(agentName);
  try {
    await performFullReindex(getMemoryDb(agentName), agentName);
  } catch (error) {
    log.warn('In-place reindex failed, recreating database from scratch', {
      error: errorMessage(error),
    });
    service.close();
    const dbPath = path.resolve(getDbPath(agentName));
    for (const suffix of ['', '-wal', '-shm']) {
      await rm(dbPath + suffix, { force: true }).catch(() => {});
    }
  }
  service.markDirty();
  await service.ensureIndexReady();
}
