import { getChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { MemoryImportance, MemoryTarget } from '#shared/memory/memory-records.ts';

/** The local copy of an agent's cloud memory, which replaces its own memory files while it exists. */
export interface CloudMemoryProjection {
  /** Holds `MEMORY.md`, `USER.md` and the daily notes. */
  readonly directory: string;
  /** Returns whether the persona is stored in the cloud too. */
  managesCloudPersona(): boolean;
  /** Changes the memory in the cloud and then the local copy. Without it the memory is read-only. */
  readonly writer?: CloudMemoryWriter;
}

/** Sends changes to the cloud. What others have changed there since `before` was read is kept. */
export interface CloudMemoryWriter {
  writeEntries(
    target: MemoryTarget,
    before: readonly string[],
    after: readonly string[],
    importance?: MemoryImportance,
  ): Promise<void>;
  setImportance(target: MemoryTarget, entry: string, importance: MemoryImportance): Promise<void>;
  writeDailyNote(date: string, before: string, after: string): Promise<void>;
  /** Deletes all entries and daily notes, also those that other devices have written. */
  clear(): Promise<void>;
  /** Brings the persona's file up to date. An unreachable service leaves it as it is. */
  refreshPersona(): Promise<void>;
  writePersona(content: string): Promise<void>;
}

/** An entry of a core memory file in the cloud, with its position in that file. */
export interface CloudCoreEntry {
  from: number;
  importance: string;
  createdAt: number;
}

/** The part of the cloud memory that every session begins with. */
export interface CloudCoreSnapshot {
  files: { path: string; rows: { entry: CloudCoreEntry; content: string }[] }[];
}

/** The local copy of a roll-out, in which writes are still allowed. */
interface WritableDirectory {
  directory: string;
  assertCurrent: () => void;
}

/** Holds a value for each agent of each identity, and shows an identity only its own. */
class IdentityMap<Value> {
  readonly #values = new Map<string, Value>();

  get(agentName: string): Value | undefined {
    return this.#values.get(keyOf(agentName));
  }

  has(agentName: string): boolean {
    return this.#values.has(keyOf(agentName));
  }

  set(agentName: string, value: Value): void {
    this.#values.set(keyOf(agentName), value);
  }

  /** Returns the identity's own values with their agents. */
  entries(): [agentName: string, value: Value][] {
    const start = keyOf('');
    return Array.from(this.#values)
      .filter(([key]) => key.startsWith(start))
      .map(([key, value]) => [key.slice(start.length), value]);
  }

  delete(agentName: string): void {
    this.#values.delete(keyOf(agentName));
  }

  clear(): void {
    this.#values.clear();
  }
}

function keyOf(agentName: string): string {
  return `${getChatIdentityScope()?.identityKey}\n${agentName}`;
}

/**
 * What the cloud memory has taken over from the local files. Everything is empty while it is off, so that the
 * local files are the only memory.
 */
export const cloudMemory = {
  /** By agent: the local directory whose memory files are no longer used. */
  legacyDirectories: new IdentityMap<string>(),
  writableDirectories: new Set<WritableDirectory>(),
  projections: new IdentityMap<CloudMemoryProjection>(),
  /** By agent: the local copy that holds the memory files during a roll-out. */
  rolloutDirectories: new IdentityMap<string>(),
};

export function hasCloudMemoryProjection(agentName: string): boolean {
  return cloudMemory.projections.has(agentName);
}
