interface Waiter {
  priority: boolean;
  start: () => void;
}

const cancelled = (): Error => new Error('Review cancelled');

/** Limits how many reviews run at once. A review that a call is waiting for goes before one prepared ahead. */
export class ReviewSlots {
  readonly #getLimit: () => number;
  readonly #queue = new Set<Waiter>();
  #active = 0;

  constructor(getLimit: () => number) {
    this.#getLimit = getLimit;
  }

  async run<Result>(
    signal: AbortSignal,
    priority: boolean,
    task: () => Promise<Result>,
  ): Promise<Result> {
    if (signal.aborted) throw cancelled();
    await this.#acquire(signal, priority);
    try {
      if (signal.aborted) throw cancelled();
      return await task();
    } finally {
      this.#active -= 1;
      const waiters = [...this.#queue];
      (waiters.find((waiter) => waiter.priority) ?? waiters[0])?.start();
    }
  }

  #acquire(signal: AbortSignal, priority: boolean): Promise<void> {
    return new Promise((resolve, reject) => {
      const cancel = (): void => {
        this.#queue.delete(waiter);
        reject(cancelled());
      };
      const start = (): void => {
        this.#queue.delete(waiter);
        signal.removeEventListener('abort', cancel);
        this.#active += 1;
        resolve();
      };
      const waiter = { priority, start };
      this.#queue.add(waiter);
      signal.addEventListener('abort', cancel, { once: true });
      if (this.#active < this.#getLimit()) start();
    });
  }
}
