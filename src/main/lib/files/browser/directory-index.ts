import type { Dir, Dirent } from 'node:fs';
import { stat } from 'node:fs/promises';
import path from 'node:path';
import { untilAborted } from '#shared/async/abort.ts';
import type { DirectoryEntry } from '#shared/files/workspace-browser.ts';
import { fail } from './failure.ts';

export interface Listing {
  entries: DirectoryEntry[];
  /** False if the directory has more entries than have been read. */
  isComplete: boolean;
}

/** The listing of one directory, shared by all requests for it. */
export interface DirectoryIndex {
  promise: Promise<Listing>;
  consumers: number;
  /** Infinite while the index is being built. */
  expiresAt: number;
  controller: AbortController;
}

/** Waits for the listing. The last consumer to give up aborts an unfinished build. */
export async function waitForIndex(index: DirectoryIndex, signal?: AbortSignal): Promise<Listing> {
  if (signal?.aborted) fail('Workspace browser request aborted');
  index.consumers += 1;
  try {
    return await untilAborted(index.promise, signal);
  } catch (error) {
    if (!signal?.aborted) throw error;
    if (index.consumers === 1 && index.expiresAt === Infinity) index.controller.abort();
    return fail('Workspace browser request aborted');
  } finally {
    index.consumers -= 1;
  }
}

/** Reads up to `limit` further entries and sorts them, with directories first. */
export async function readEntries(
  handle: Dir,
  { limit, includeHidden, signal }: { limit: number; includeHidden: boolean; signal: AbortSignal },
): Promise<Listing> {
  const entries: DirectoryEntry[] = [];
  let isComplete = false;
  while (!isComplete && entries.length < limit) {
    signal.throwIfAborted();
    const entry = await handle.read();
    if (!entry) isComplete = true;
    else if (includeHidden || !isHidden(entry.name)) {
      const type = await typeOf(entry, handle.path);
      if (type) entries.push({ name: entry.name, type });
    }
  }
  const collator = new Intl.Collator(undefined, { numeric: true });
  entries.sort((a, b) => collator.compare(a.type, b.type) || collator.compare(a.name, b.name));
  return { entries, isComplete };
}

/** Office programs keep a lock file that starts with "~$" beside each open document. */
function isHidden(name: string): boolean {
  return name.startsWith('.') || name.startsWith('~$');
}

/** Returns undefined for a broken link, a socket or a device. */
async function typeOf(entry: Dirent, folder: string): Promise<DirectoryEntry['type'] | undefined> {
  const target = entry.isSymbolicLink()
    ? await stat(path.join(folder, entry.name)).catch(() => undefined)
    : entry;
  if (target?.isDirectory()) return 'directory';
  return target?.isFile() ? 'file' : undefined;
}
