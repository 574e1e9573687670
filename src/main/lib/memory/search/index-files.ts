import { readdir, readFile, stat } from 'node:fs/promises';
import path from 'node:path';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { decodeText } from '#shared/decode-text.ts';
import { errorCode } from '#shared/errors.ts';
import { KNOWN_BOOTSTRAP_FILES } from '#shared/memory/memory-files.ts';
import { getLocalMemoryDirectory } from '../store/awareness-paths.ts';
import { chunkMarkdown, hashText } from './chunk-markdown.ts';
import type { MemoryDb } from './memory-db.ts';

/** The persona and the instructions are in every session already. */
const unindexedFiles = new Set(
  Array.from(KNOWN_BOOTSTRAP_FILES).filter((name) => !['MEMORY.md', 'USER.md'].includes(name)),
);
/** Reading the files of a step together is fast, and indexing them takes only some milliseconds. */
const filesPerStep = 16;

interface IndexedFile {
  hash: string;
  /** Milliseconds since the epoch. */
  mtime: number;
  size: number;
}

const log = createCategoryLogger('MemoryIndex');

/** Lists the agent's memory files relative to its memory directory, oldest notes first. */
export async function listIndexedFiles(agentName?: string): Promise<string[]> {
  const root = getLocalMemoryDirectory(agentName);
  const [top, daily] = await Promise.all([listNotes(root), listNotes(path.join(root, 'memory'))]);
  return [
    ...daily.toSorted().map((name) => `memory/${name}`),
    ...top.filter((name) => !unindexedFiles.has(name)),
  ];
}

/** Replaces a file's part of the index in one transaction. */
export function indexFile(
  db: MemoryDb,
  file: string,
  content: string,
  hash: string,
  mtime: number,
  size: number,
): void {
  const chunks = chunkMarkdown(content);
  db.transaction(() => {
    clearFileIndexInternal(db, file);
    const now = Date.now();
    const insertChunk = db.prepare(
      'INSERT OR IGNORE INTO chunks (id, path, start_line, end_line, hash, text, updated_at) VALUES (?, ?, ?, ?, ?, ?, ?)',
    );
    const insertText = db.prepare(
      'INSERT INTO chunks_fts (rowid, text, id, path, start_line, end_line) VALUES (?, ?, ?, ?, ?, ?)',
    );
    for (const { startLine, endLine, hash: chunkHash, text } of chunks) {
      const id = hashText(`${file}:${startLine}:${endLine}:${chunkHash}`);
      const row = insertChunk.run(id, file, startLine, endLine, chunkHash, text, now);
      if (row.changes === 0) continue;
      // The line breaks let the last two characters begin a trigram, so that they can be found too.
      insertText.run(row.lastInsertRowid, `${text}\n\n`, id, file, startLine, endLine);
    }
    db.prepare('INSERT OR REPLACE INTO files (path, hash, mtime, size) VALUES (?, ?, ?, ?)').run(
      file,
      hash,
      mtime,
      size,
    );
  })();
  log.debug('Indexed memory file', { path: file, chunks: chunks.length, size });
}

/** Indexes all files of the agent again, also those that have not changed. */
export async function performFullReindex(db: MemoryDb, agentName?: string): Promise<void> {
  db.transaction(() => {
    for (const table of ['chunks_fts', 'chunks', 'files']) db.exec(`DELETE FROM ${table}`);
  })();
  await updateIndex(db, await listIndexedFiles(agentName), agentName);
}

/** Removes the files that no longer exist from the index. */
export function removeMissingFiles(db: MemoryDb, existing: readonly string[]): void {
  const known = new Set(existing);
  const indexed = db.prepare<[], string>('SELECT path FROM files').pluck().all();
  for (const file of indexed.filter((each) => !known.has(each))) removeFile(db, file);
}

/** Indexes those of the files that have changed since they were indexed. */
export async function updateIndex(
  db: MemoryDb,
  files: readonly string[],
  agentName?: string,
): Promise<void> {
  const root = getLocalMemoryDirectory(agentName);
  const find = db.prepare<[string], IndexedFile>(
    'SELECT hash, mtime, size FROM files WHERE path = ?',
  );
  for (let start = 0; start < files.length; start += filesPerStep) {
    const step = files.slice(start, start + filesPerStep);
    const changed = await Promise.all(
      step.map(
        async (file) => [file, await readIfChanged(path.join(root, file), find.get(file))] as const,
      ),
    );
    for (const [file, state] of changed) {
      if (state === 'missing') removeFile(db, file);
      else if (state) indexFile(db, file, state.content, state.hash, state.mtime, state.size);
    }
  }
}

/** Returns undefined if the file is as it was when it was indexed. */
async function readIfChanged(
  file: string,
  indexed: IndexedFile | undefined,
): Promise<(IndexedFile & { content: string }) | 'missing' | undefined> {
  try {
    const { mtimeMs, size } = await stat(file);
    const mtime = Math.trunc(mtimeMs);
    if (indexed?.mtime === mtime && indexed.size === size) return undefined;
    const content = await decodeText(await readFile(file));
    return { content, hash: hashText(content), mtime, size };
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return 'missing';
    throw error;
  }
}

function removeFile(db: MemoryDb, file: string): void {
  db.transaction(() => {
    clearFileIndexInternal(db, file);
    db.prepare('DELETE FROM files WHERE path = ?').run(file);
  })();
}

function clearFileIndexInternal(db: MemoryDb, file: string): void {
  db.prepare('DELETE FROM chunks_fts WHERE rowid IN (SELECT rowid FROM chunks WHERE path = ?)').run(
    file,
  );
  db.prepare('DELETE FROM chunks WHERE path = ?').run(file);
}

async function listNotes(directory: string): Promise<string[]> {
  try {
    const entries = await readdir(directory, { withFileTypes: true });
    return entries
      .filter((entry) => entry.isFile() && /^[^.].*\.md$/.test(entry.name))
      .map(({ name }) => name);
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return [];
    throw error;
  }
}
