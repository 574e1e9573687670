import { DeadlineError } from '#shared/async/deadline.ts';

/** Aborts its signal after a time that does not pass while the host waits, such as for the user's approval. */
export class TimeLimit {
  readonly #controller = new AbortController();
  readonly signal = this.#controller.signal;
  readonly #limit: number;
  #remaining: number;
  #startedAt = 0;
  #timer: NodeJS.Timeout | undefined;
  #waits = 0;

  constructor(milliseconds: number) {
    this.#limit = milliseconds;
    this.#remaining = milliseconds;
    this.#start();
  }

  async suspend<Result>(wait: () => Promise<Result>): Promise<Result> {
    if (this.#waits++ === 0) this.stop();
    try {
      return await wait();
    } finally {
      if (--this.#waits === 0) this.#start();
    }
  }

  stop(): void {
    clearTimeout(this.#timer);
    this.#remaining -= performance.now() - this.#startedAt;
  }

  #start(): void {
    const expire = (): void =>
      this.#controller.abort(new DeadlineError(`It took longer than ${this.#limit} ms`));
    this.#startedAt = performance.now();
    this.#timer = setTimeout(expire, this.#remaining).unref();
  }
}
