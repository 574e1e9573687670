const IMAGE_RUNTIME_MAX_CONCURRENCY = 2;
const IMAGE_RUNTIME_MAX_PENDING = 64;

/** Bounds the number of image workers. Callers are served in their order of arrival. */
export class ImageRuntimeSlots {
  readonly #waiting = new Set<() => void>();
  readonly #maxPending: number;
  #free: number;

  constructor({
    concurrency = IMAGE_RUNTIME_MAX_CONCURRENCY,
    maxPending = IMAGE_RUNTIME_MAX_PENDING,
  } = {}) {
    this.#free = concurrency;
    this.#maxPending = maxPending;
  }

  /** Resolves when the caller holds a slot, which it must `release`. Throws if too many are waiting. */
  async acquireImageRuntimeSlot(signal?: AbortSignal): Promise<void> {
    signal?.throwIfAborted();
    if (this.#free > 0) {
      this.#free -= 1;
      return;
    }
    if (this.#waiting.size >= this.#maxPending) throw new Error('Image runtime queue is full');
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
