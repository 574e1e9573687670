import { backoffDelay } from '#shared/async/backoff.ts';

/** Counts the retries of one operation. The delay doubles from `min` to `max` milliseconds and varies by `jitter`. */
export class JitteredBackoff {
  readonly #bounds: { min: number; max: number; jitter: number };
  #retries = 0;

  constructor({ min, max, jitter = 0.2 }: { min: number; max: number; jitter?: number }) {
    if (!(min > 0 && max >= min))
      throw new RangeError(`JitteredBackoff: invalid bounds (min=${min}, max=${max})`);
    this.#bounds = { min, max, jitter };
  }

  /** Returns the next delay in milliseconds. */
  next(): number {
    const { min: firstMs, max: maxMs, jitter } = this.#bounds;
    const spread = [1 - jitter, 1 + jitter] as const;
    return Math.max(0, Math.round(backoffDelay(this.#retries++, { firstMs, maxMs, spread })));
  }

  reset(): void {
    this.#retries = 0;
  }
}
