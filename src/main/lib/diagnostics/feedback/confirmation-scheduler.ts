import type { Dispose } from '#shared/async/disposable.ts';

/** A clock that is set back makes a time seem far away. Waking too early does no harm. */
const longestWaitMs = 60 * 60_000;

/** Wakes the delivery at the earliest of many times, with one timer that does not keep the process alive. */
export class FeedbackConfirmationScheduler {
  readonly #deadlines = new Map<string, number>();
  readonly #wake: () => void | Promise<void>;
  readonly #onError: (error: unknown) => void;
  readonly #now: () => number;
  #timer: NodeJS.Timeout | undefined;
  #isDisposed = false;

  constructor(
    wake: () => void | Promise<void>,
    onError: (error: unknown) => void,
    now: () => number = Date.now,
  ) {
    this.#wake = wake;
    this.#onError = onError;
    this.#now = now;
  }

  /** Sets the time of a key, in milliseconds since the epoch. */
  schedule(key: string, deadline: number): void {
    if (this.#isDisposed) return;
    this.#deadlines.set(key, deadline);
    this.#reset();
  }

  cancel(key: string): void {
    if (this.#deadlines.delete(key)) this.#reset();
  }

  has(key: string): boolean {
    return this.#deadlines.has(key);
  }

  readonly dispose: Dispose = () => {
    this.#isDisposed = true;
    this.#deadlines.clear();
    this.#reset();
  };

  #reset(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    if (this.#deadlines.size === 0) return;
    const earliest = Math.min(...this.#deadlines.values());
    const waitMs = Math.min(Math.max(0, earliest - this.#now()), longestWaitMs);
    this.#timer = setTimeout(() => void this.#fire(earliest), waitMs).unref();
  }

  async #fire(earliest: number): Promise<void> {
    const reached = Math.max(earliest, this.#now());
    for (const [key, deadline] of this.#deadlines) {
      if (deadline <= reached) this.#deadlines.delete(key);
    }
    this.#reset();
    try {
      await this.#wake();
    } catch (error) {
      this.#onError(error);
    }
  }
}
