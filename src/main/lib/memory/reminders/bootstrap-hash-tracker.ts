import { readdir, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import { getAwarenessDir } from '../store/awareness-paths.ts';
import { writeAwarenessFile } from '../store/awareness-writer.ts';
import { splitEntries } from '../store/entry-text.ts';
import type { AwarenessIdentityContext } from '../store/identity-context.ts';
import { MemoryStore } from '../store/memory-store.ts';
import { readTextFile } from '../store/text-file.ts';
import { bootstrapFileNames } from './bootstrap-files.ts';
import {
  type AwarenessFileChange,
  isMemoryManaged,
  MEMORY_MANAGED_FILES,
  memoryFileTargets,
} from './change-reminders.ts';

const savedStateSchema = z.object({
  version: z.literal(1),
  savedAt: z.string(),
  files: z.record(z.string(), z.string()),
  entries: z.record(z.string(), z.array(z.string())).optional(),
});

interface WatchedFile {
  name: string;
  path: string;
  /** Undefined if the file does not exist. */
  content: string | undefined;
}

const savedStateLifetimeMs = 30 * 24 * 60 * 60_000;

const log = createCategoryLogger('AwarenessReminders');

/** Remembers the versions of the memory files that one session has been shown. */
export class BootstrapHashTracker {
  readonly #agentName: string;
  readonly #sessionId: string;
  readonly #identity: AwarenessIdentityContext;
  hashMap = new Map<string, string>();
  entriesMap = new Map<string, readonly string[]>();

  constructor(agentName: string, sessionId: string, identity: AwarenessIdentityContext) {
    this.#agentName = agentName;
    this.#sessionId = sessionId;
    this.#identity = identity;
  }

  /** Takes the current files as the new baseline. */
  initialize(): void {
    this.#adopt(this.#readFiles());
  }

  /** Loads the baseline that `saveState` has stored. Returns false if there is none. */
  initializeFromPersisted(): boolean {
    const text = readTextFile(getStatePath(this.#agentName, this.#sessionId));
    const { data: saved } = savedStateSchema.safeParse(parseJson(text ?? ''));
    if (!saved) return false;
    this.hashMap = new Map(Object.entries(saved.files));
    this.entriesMap = new Map(Object.entries(saved.entries ?? {}));
    return true;
  }

  /** Returns what differs from the baseline, which then moves to the current files. */
  detectChanges(): AwarenessFileChange[] {
    const files = this.#readFiles();
    const changes = files.flatMap((file) => this.#compare(file) ?? []);
    if (changes.length > 0) this.#adopt(files);
    return changes;
  }

  /** Returns a function that puts the present baseline back, so that later changes are detected again. */
  captureBaseline(): () => void {
    const { hashMap, entriesMap } = this;
    return () => {
      this.#identity.assertCurrent();
      this.hashMap = hashMap;
      this.entriesMap = entriesMap;
    };
  }

  /** Stores the baseline for the next start. A failure is logged: the session then begins with all files again. */
  async saveState(): Promise<void> {
    const state: z.infer<typeof savedStateSchema> = {
      version: 1,
      savedAt: new Date().toISOString(),
      files: Object.fromEntries(this.hashMap),
      entries: Object.fromEntries(
        Array.from(this.entriesMap, ([name, entries]) => [name, [...entries]]),
      ),
    };
    try {
      const file = getStatePath(this.#agentName, this.#sessionId);
      await writeAwarenessFile(file, JSON.stringify(state, null, 2), this.#identity);
      log.debug('Hash state persisted', { files: this.hashMap.size });
    } catch (error) {
      log.warn('Failed to persist hash state', { error: errorMessage(error) });
    }
  }

  #compare({ name, path: file, content }: WatchedFile): AwarenessFileChange | undefined {
    const known = this.hashMap.get(name);
    if (content === undefined) {
      if (known === undefined) return undefined;
      return { name, path: file, type: 'deleted', ...this.#compareEntries(name, '') };
    }
    if (known === sha256Hex(content)) return undefined;
    const type = known === undefined ? 'created' : 'modified';
    return { name, path: file, type, content, ...this.#compareEntries(name, content) };
  }

  #compareEntries(name: string, content: string): Pick<AwarenessFileChange, 'entries'> {
    if (!isMemoryManaged(name)) return {};
    const before = new Set(this.entriesMap.get(name));
    const now = new Set(splitEntries(content));
    return {
      entries: {
        added: [...now].filter((entry) => !before.has(entry)),
        removed: [...before].filter((entry) => !now.has(entry)),
      },
    };
  }

  #adopt(files: readonly WatchedFile[]): void {
    const existing = files.flatMap(({ name, content }) =>
      content === undefined ? [] : [[name, content] as const],
    );
    this.hashMap = new Map(existing.map(([name, content]) => [name, sha256Hex(content)]));
    this.entriesMap = new Map(
      existing
        .filter(([name]) => isMemoryManaged(name))
        .map(([name, content]) => [name, splitEntries(content)]),
    );
  }

  #readFiles(): WatchedFile[] {
    const store = MemoryStore.getInstance(this.#agentName);
    const directory = getAwarenessDir(this.#agentName);
    const files = [
      ...bootstrapFileNames.map((name) => [name, path.join(directory, name)]),
      ...MEMORY_MANAGED_FILES.map((name) => [name, store.pathFor(memoryFileTargets[name])]),
    ] as [string, string][];
    return files.map(([name, file]) => ({ name, path: file, content: readTextFile(file) }));
  }
}

/** Forgets what the sessions have been shown. */
export async function removeSavedStates(
  agentName: string,
  sessionIds: readonly string[],
): Promise<void> {
  await Promise.all(
    sessionIds.map((sessionId) => rm(getStatePath(agentName, sessionId), { force: true })),
  );
}

/** Forgets what the sessions have been shown that were not used for a month. They begin with all files again. */
export async function removeOldSavedStates(agentName: string): Promise<void> {
  const directory = getStateDirectory(agentName);
  const names = await readdir(directory).catch(() => []);
  for (const name of names) {
    const file = path.join(directory, name);
    const stats = await stat(file).catch(() => undefined);
    if (stats && Date.now() - stats.mtimeMs > savedStateLifetimeMs) await rm(file, { force: true });
  }
}

/** The states quote the memory entries. */
export async function clearSavedStates(agentName: string): Promise<void> {
  await rm(getStateDirectory(agentName), { recursive: true, force: true });
}

function getStateDirectory(agentName: string): string {
  return path.join(getAwarenessDir(agentName), '.session-states');
}

function getStatePath(agentName: string, sessionId: string): string {
  return path.join(getStateDirectory(agentName), `${sha256Hex(sessionId).slice(0, 32)}.json`);
}
