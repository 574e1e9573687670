import type { CloudSessionEvent } from './session-events.ts';

interface CachedSession {
  meta: { sessionId: string; /** The log that the events come from. */ eventStreamId: string };
  events: readonly CloudSessionEvent[];
}

/** Keeps the events of sessions that were left, so that only newer ones are read when they are opened again. */
export interface SessionCache {
  getEntry(sessionId: string): CachedSession | undefined;
  putEvents(meta: CachedSession['meta'], events: CachedSession['events']): void;
  clearSession(sessionId: string): void;
  clearAll(): void;
}

const maxEvents = 50_000;

/** Keeps the sessions that were left last, in memory. */
export class MemorySessionCache implements SessionCache {
  readonly #entries = new Map<string, CachedSession>();

  getEntry(sessionId: string): CachedSession | undefined {
    return this.#entries.get(sessionId);
  }

  putEvents(meta: CachedSession['meta'], events: CachedSession['events']): void {
    this.#entries.delete(meta.sessionId);
    this.#entries.set(meta.sessionId, { meta, events });
    let count = 0;
    for (const [id, entry] of [...this.#entries].toReversed()) {
      count += entry.events.length;
      if (count > maxEvents) this.#entries.delete(id);
    }
  }

  clearSession(sessionId: string): void {
    this.#entries.delete(sessionId);
  }

  clearAll(): void {
    this.#entries.clear();
  }
}

/** Returns a view of the cache for one source, whose session ids may also occur in others. */
export function scopeSessionCache(
  cache: SessionCache,
  sourceKey: readonly (string | number | null)[],
): SessionCache {
  const keyOf = (sessionId: string): string => JSON.stringify([...sourceKey, sessionId]);
  return {
    getEntry(sessionId) {
      const entry = cache.getEntry(keyOf(sessionId));
      return entry && { ...entry, meta: { ...entry.meta, sessionId } };
    },
    putEvents: (meta, events) =>
      cache.putEvents({ ...meta, sessionId: keyOf(meta.sessionId) }, events),
    clearSession: (sessionId) => cache.clearSession(keyOf(sessionId)),
    clearAll: () => cache.clearAll(),
  };
}
