import { readFileSync, renameSync } from 'node:fs';
import { replaceFileSync } from '#platform/system/replace-file.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { isRestoreEntryList, type RestoreEntry } from './restore-entry.ts';

/** The file's content. Members that this version does not know are kept. */
interface Root {
  sessions: Record<string, unknown>;
  [member: string]: unknown;
}

interface Deps {
  getRestoreFilePath: () => string;
  log: Pick<CategoryLogger, 'warn'>;
}

/** Some pages change their address with every scroll. */
const flushDelayMs = 3000;

/**
 * Keeps the tabs of each conversation in a file, so that they come back after a restart. A damaged file is set aside
 * and replaced, so it never keeps tabs from closing or from being saved.
 */
export class RestoreFile {
  readonly #deps: Deps;
  /** The valid lists of the file, by conversation. */
  #cache: Map<string, RestoreEntry[]> | undefined;
  /** The content as this process last read or wrote it. */
  #diskImage: Root | undefined;
  readonly #dirty = new Set<string>();
  #flushTimer: NodeJS.Timeout | undefined;
  /** Set if a damaged file could not be set aside, because writing would destroy it. */
  #isBlocked = false;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Reads the file once per process. */
  readFileSafe(): ReadonlyMap<string, RestoreEntry[]> {
    if (this.#cache) return this.#cache;
    const found = this.#read();
    this.#diskImage = typeof found === 'string' ? { sessions: {} } : found;
    const lists = Object.entries(this.#diskImage.sessions);
    this.#cache = new Map(
      lists.flatMap(([id, list]) => (isRestoreEntryList(list) ? [[id, list] as const] : [])),
    );
    return this.#cache;
  }

  readInAppBrowserRestoreEntries(subChatId: string): readonly RestoreEntry[] {
    return this.readFileSafe().get(subChatId) ?? [];
  }

  /** Saves the entries within seconds. An empty list removes the conversation. */
  writeInAppBrowserRestoreEntries(subChatId: string, entries: readonly RestoreEntry[]): void {
    this.#put(subChatId, entries);
    this.#flushTimer ??= setTimeout(() => this.flushSnapshot(), flushDelayMs).unref();
  }

  /** Saves the entries at once. Throws if they are not on the disk afterwards. */
  writeInAppBrowserRestoreEntriesVerified(
    subChatId: string,
    entries: readonly RestoreEntry[],
  ): void {
    this.#put(subChatId, entries);
    this.#flush();
  }

  /** Removes the tabs of conversations that no longer exist. */
  forgetDeletedConversations(exists: (subChatId: string) => boolean): void {
    for (const subChatId of Array.from(this.readFileSafe().keys())) {
      if (!exists(subChatId)) this.#put(subChatId, []);
    }
    this.flushSnapshot();
  }

  flushInAppBrowserRestoreEntries(): void {
    this.flushSnapshot();
  }

  /** Writes what has changed. After a failure, the next flush tries again. */
  flushSnapshot(): void {
    try {
      this.#flush();
    } catch (error) {
      const details = { error: errorMessage(error) };
      this.#deps.log.warn('Failed to persist in-app browser restore entries', details);
    }
  }

  /** Replaces the file, so that a crash leaves either the old or the new content. */
  atomicWrite(root: Root): void {
    replaceFileSync(this.#deps.getRestoreFilePath(), JSON.stringify(root));
  }

  #put(subChatId: string, entries: readonly RestoreEntry[]): void {
    this.readFileSafe();
    const sessions = this.#diskImage!.sessions;
    if (entries.length > 0) {
      this.#cache!.set(subChatId, [...entries]);
      sessions[subChatId] = entries;
    } else {
      this.#cache!.delete(subChatId);
      delete sessions[subChatId];
    }
    this.#dirty.add(subChatId);
  }

  #flush(): void {
    clearTimeout(this.#flushTimer);
    this.#flushTimer = undefined;
    if (!this.#diskImage || this.#dirty.size === 0) return;
    const merged = this.#readAgain(this.#diskImage);
    if (this.#isBlocked) throw new Error('The damaged restore file could not be set aside');
    const sessions = { ...merged.sessions };
    for (const id of this.#dirty) {
      if (Object.hasOwn(this.#diskImage.sessions, id)) sessions[id] = this.#diskImage.sessions[id];
      else delete sessions[id];
    }
    const root = { ...merged, sessions };
    this.atomicWrite(root);
    this.#diskImage = root;
    this.#dirty.clear();
  }

  /** Another process may have written other conversations since the last read. */
  #readAgain(known: Root): Root {
    const found = this.#read();
    if (found === 'damaged') return known;
    return found === 'missing' ? { sessions: {} } : found;
  }

  /** Sets a damaged file aside. */
  #read(): Root | 'missing' | 'damaged' {
    const file = this.#deps.getRestoreFilePath();
    try {
      const root: unknown = JSON.parse(readFileSync(file, 'utf8'));
      this.#isBlocked = false;
      if (isRoot(root)) return root;
      this.#setAside(file, 'The file has an unknown format');
    } catch (error) {
      if (errorCode(error) === 'ENOENT') {
        this.#isBlocked = false;
        return 'missing';
      }
      this.#setAside(file, errorMessage(error));
    }
    return 'damaged';
  }

  #setAside(file: string, reason: string): void {
    this.#deps.log.warn('Failed to read in-app browser restore entries', { error: reason });
    try {
      renameSync(file, `${file}.damaged-${Date.now()}`);
      this.#isBlocked = false;
    } catch (error) {
      this.#isBlocked = errorCode(error) !== 'ENOENT';
    }
  }
}

function isRoot(value: unknown): value is Root {
  return isRecord(value) && isRecord(value.sessions);
}
