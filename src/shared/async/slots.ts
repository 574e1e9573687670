/** Limits how many callers work at once. They are served in their order of arrival. */
export class Slots {
  readonly #waiting = new Set<() => void>();
  readonly #maxPending: number;
  #free: number;

  constructor({
    concurrency,
    maxPending = Infinity,
  }: {
    concurrency: number;
    maxPending?: number;
  }) {
    this.#free = concurrency;
    this.#maxPending = maxPending;
  }

  /** Resolves when the caller holds a slot, which it must `release`. Throws if too many are waiting. */
  async acquire(signal?: AbortSignal): Promise<void> {
    signal?.throwIfAborted();
    if (this.#free > 0) {
      this.#free -= 1;
      return;
    }
    if (this.#waiting.size >= this.#maxPending) throw new Error('The queue is full');
    await new Promise<void>((resolve, reject) => {
      const leave = (): void => {
        this.#waiting.delete(admit);
        reject(signal?.reason);
      };
      const admit = (): void => {
        this.#waiting.delete(admit);
        signal?.removeEventListener('abort', leave);
        resolve();
      };
      this.#waiting.add(admit);
      signal?.addEventListener('abort', leave, { once: true });
    });
  }

  release(): void {
    const [admit] = this.#waiting;
    if (admit) admit();
    else this.#free += 1;
  }
}
