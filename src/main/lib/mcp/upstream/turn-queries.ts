import type { Dispose } from '#shared/async/disposable.ts';

/** Knows the user's message behind each running turn, for the servers that want it with a call. */
export class TurnQueries {
  readonly #byTurn = new Map<string, string>();

  /** Remembers the message until the returned function is called. */
  note(hostTurnId: string, query: string): Dispose {
    this.#byTurn.set(hostTurnId, query);
    return () => void this.#byTurn.delete(hostTurnId);
  }

  find(hostTurnId: string): string | undefined {
    return this.#byTurn.get(hostTurnId);
  }
}

export const turnQueries = new TurnQueries();
