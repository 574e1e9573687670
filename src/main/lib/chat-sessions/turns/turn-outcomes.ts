import type { TerminalAgentTurnEvent } from '#shared/chat-session/agent-turn-events.ts';

/** What became of an input: the terminal event of the turn that answered it, or why there is none. */
export type TurnOutcome =
  | TerminalAgentTurnEvent
  /** The input was removed from the queue. */
  | { type: 'input.discarded' }
  /** The application is quitting. The input stays in the queue for the next start. */
  | { type: 'input.deferred' }
  /** The same input was submitted before, and its turn has already ended. */
  | { type: 'input.already-handled' };

interface Waiter {
  subChatId: string;
  inputId: string;
  resolve: (outcome: TurnOutcome) => void;
}

/** Holds the callers that wait for the outcome of an input. */
export class TurnOutcomes {
  readonly #waiters = new Set<Waiter>();

  /** Starts waiting. `forget` drops the waiter without settling it. */
  expect(
    subChatId: string,
    inputId: string,
  ): { outcome: Promise<TurnOutcome>; forget: () => void } {
    const waiter: Waiter = { subChatId, inputId, resolve: () => {} };
    const outcome = new Promise<TurnOutcome>((resolve) => (waiter.resolve = resolve));
    this.#waiters.add(waiter);
    return { outcome, forget: () => void this.#waiters.delete(waiter) };
  }

  settle(outcome: TurnOutcome, matches: (input: Omit<Waiter, 'resolve'>) => boolean): void {
    for (const waiter of this.#waiters) {
      if (!matches(waiter)) continue;
      this.#waiters.delete(waiter);
      waiter.resolve(outcome);
    }
  }
}
