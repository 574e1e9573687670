import { appError } from '#shared/embedded-apps/errors.ts';
import { callAt } from '../call-at.ts';

/** Waits for a transport to close, but not beyond a deadline. */
export class CloseOperation {
  readonly done: Promise<void>;
  readonly #deadline: number;
  readonly #onFinished: (failure: Error | undefined) => void;
  #settle!: { resolve: () => void; reject: (failure: Error) => void };
  #isFinished = false;

  /** `onFinished` is called once, before `done` settles. */
  constructor(timeoutMs: number, onFinished: (failure: Error | undefined) => void) {
    this.#deadline = performance.now() + timeoutMs;
    this.#onFinished = onFinished;
    this.done = new Promise((resolve, reject) => {
      this.#settle = { resolve, reject };
    });
    // Most callers do not wait for the end.
    this.done.catch(() => undefined);
  }

  /** Finishes at once if there is nothing to wait for. */
  waitFor(closed: Promise<unknown> | undefined): void {
    if (!closed) {
      this.#finish(this.#isLate ? timedOut('Connection close timed out') : undefined);
      return;
    }
    const late = (): Error => timedOut('Transport close timed out');
    const stopTimer = callAt(this.#deadline, () => this.#finish(late()));
    closed
      .then(
        () => this.#finish(this.#isLate ? late() : undefined),
        (cause: unknown) =>
          this.#finish(appError('TransportError', 'Transport close failed', { cause })),
      )
      .finally(stopTimer);
  }

  get #isLate(): boolean {
    return performance.now() >= this.#deadline;
  }

  #finish(failure: Error | undefined): void {
    if (this.#isFinished) return;
    this.#isFinished = true;
    this.#onFinished(failure);
    if (failure) this.#settle.reject(failure);
    else this.#settle.resolve();
  }
}

const timedOut = (message: string): Error => appError('TimeoutError', message);
