import { callAt } from '../call-at.ts';

export interface TransportDeadlineOptions {
  timeoutMs: number;
  /** An absolute limit on the page's monotonic clock, in milliseconds. */
  deadline?: number;
  onTimeout: () => void;
}

/** Limits the time of a step that takes place over several events. Calls `onTimeout` at most once. */
export class TransportDeadline {
  readonly deadline: number;
  readonly #onTimeout: () => void;
  readonly #cancelTimer: () => void;
  #ended = false;

  constructor({ timeoutMs, deadline = Infinity, onTimeout }: TransportDeadlineOptions) {
    this.deadline = Math.min(performance.now() + timeoutMs, deadline);
    this.#onTimeout = onTimeout;
    this.#cancelTimer = callAt(this.deadline, () => void this.canContinue());
  }

  /** Returns false once the guard has ended. Ends it if the deadline has passed. */
  canContinue(): boolean {
    if (this.#ended) return false;
    if (performance.now() < this.deadline) return true;
    this.cancel();
    this.#onTimeout();
    return false;
  }

  /** Ends the guard in time. Returns false if it had ended or the deadline has passed. */
  complete(): boolean {
    if (!this.canContinue()) return false;
    this.cancel();
    return true;
  }

  cancel(): void {
    this.#ended = true;
    this.#cancelTimer();
  }
}
