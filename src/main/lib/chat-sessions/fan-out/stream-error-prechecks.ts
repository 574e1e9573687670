import type { Dispose } from '#shared/async/disposable.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import type { SessionEvent, SessionEventOf } from '#shared/messages/session-events.ts';

type ErrorChunk = SessionEventOf<'api-error'>;

/** Examines a turn's errors before the user sees them. The errors are released when it settles, however it ends. */
type SelfCheck = (subChatId: string, errors: readonly ErrorChunk[]) => Promise<unknown>;

/** Knows each conversation's current turn, and holds back its errors while a self-check is installed. */
export class StreamErrorPrechecks {
  readonly #turns = new Map<string, { turnId: string; deferred: ErrorChunk[] }>();
  #selfCheck: SelfCheck | undefined;

  setSelfCheck(selfCheck: SelfCheck): Dispose {
    this.#selfCheck = selfCheck;
    return () => {
      if (this.#selfCheck === selfCheck) this.#selfCheck = undefined;
    };
  }

  /** Makes the turn the conversation's current one, replacing any earlier turn. */
  register(subChatId: string, turnId: string): void {
    this.#turns.set(subChatId, { turnId, deferred: [] });
  }

  isCurrent(subChatId: string, turnId: string): boolean {
    return this.#turns.get(subChatId)?.turnId === turnId;
  }

  /** Returns true if the chunk is held back until the turn finishes. */
  defer(subChatId: string, chunk: SessionEvent): boolean {
    const turn = this.#turns.get(subChatId);
    if (!turn || !this.#selfCheck || chunk.type !== 'api-error') return false;
    turn.deferred.push(chunk);
    return true;
  }

  /** Hides the error parts of a snapshot while their chunks are held back. */
  filterVisibleParts<Part extends MessagePart>(
    subChatId: string,
    parts: readonly Part[],
  ): readonly Part[] {
    const isDeferring = Boolean(this.#turns.get(subChatId)?.deferred.length);
    return isDeferring ? parts.filter(({ type }) => type !== 'api-error') : parts;
  }

  /** Ends the turn and returns its deferred errors. `isCurrent` is false if another turn has replaced it. */
  async finish(
    subChatId: string,
    turnId: string,
  ): Promise<{ chunks: ErrorChunk[]; isCurrent: boolean }> {
    const turn = this.#turns.get(subChatId);
    if (turn?.turnId !== turnId) return { chunks: [], isCurrent: false };
    if (turn.deferred.length > 0) {
      await Promise.allSettled([this.#selfCheck?.(subChatId, turn.deferred)]);
    }
    const isCurrent = this.isCurrent(subChatId, turnId);
    if (isCurrent) this.#turns.delete(subChatId);
    return { chunks: turn.deferred, isCurrent };
  }
}

export const streamErrorPrechecks = new StreamErrorPrechecks();
