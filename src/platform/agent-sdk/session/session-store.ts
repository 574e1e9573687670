import { readSession } from './session-files.ts';
import type { MessageEntry, TranscriptEntry } from './transcript-format.ts';

/** Holds copies of sessions, so that they can be inspected while their files change. */
export class InMemorySessionStore {
  readonly #sessions = new Map<string, TranscriptEntry[]>();
  readonly #onAppend?: (sessionId: string, entries: readonly TranscriptEntry[]) => void;

  constructor(onAppend?: (sessionId: string, entries: readonly TranscriptEntry[]) => void) {
    this.#onAppend = onAppend;
  }

  append(sessionId: string, entries: readonly TranscriptEntry[]): void {
    this.#sessions.set(sessionId, [...this.load(sessionId), ...entries]);
    this.#onAppend?.(sessionId, entries);
  }

  load(sessionId: string): readonly TranscriptEntry[] {
    return this.#sessions.get(sessionId) ?? [];
  }
}

/** Copies a stored session, without its sub-agents, into the store. Throws if there is no such session. */
export async function importSessionToStore(
  sessionId: string,
  store: InMemorySessionStore,
  place: { dir: string },
): Promise<void> {
  store.append(sessionId, await readSession(sessionId, place));
}

/** Returns the session's messages. The "historical" view includes those that a compaction has replaced. */
export function getSessionMessages(
  sessionId: string,
  options: {
    sessionStore: InMemorySessionStore;
    view: 'historical';
    includeSystemMessages?: boolean;
  },
): readonly TranscriptEntry[] {
  const entries = options.sessionStore.load(sessionId);
  return options.includeSystemMessages ? entries : entries.filter(isMessage);
}

function isMessage(entry: TranscriptEntry): entry is MessageEntry {
  return entry.type === 'user' || entry.type === 'assistant';
}
