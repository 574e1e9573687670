interface Bucket {
  startedAt: number;
  successes: number;
  failures: number;
}

/** Counts successes and failures over a sliding time window. */
export class SlidingWindowCounter {
  readonly #bucketMs: number;
  readonly #bucketCount: number;
  #buckets: Bucket[] = [];

  constructor(windowMs: number, bucketCount: number) {
    this.#bucketCount = bucketCount;
    this.#bucketMs = Math.max(1, Math.floor(windowMs / bucketCount));
  }

  record(isSuccess: boolean): void {
    this.#dropOld();
    let bucket = this.#buckets.at(-1);
    if (!bucket || Date.now() - bucket.startedAt >= this.#bucketMs) {
      bucket = { startedAt: Date.now(), successes: 0, failures: 0 };
      this.#buckets = [...this.#buckets, bucket].slice(-this.#bucketCount);
    }
    if (isSuccess) bucket.successes += 1;
    else bucket.failures += 1;
  }

  /** Returns the share of successes from 0 to 1, or 1 when the window is empty. */
  successRate(): number {
    this.#dropOld();
    const successes = this.#buckets.reduce((sum, bucket) => sum + bucket.successes, 0);
    const failures = this.#buckets.reduce((sum, bucket) => sum + bucket.failures, 0);
    return successes + failures === 0 ? 1 : successes / (successes + failures);
  }

  #dropOld(): void {
    const oldest = Date.now() - this.#bucketMs * this.#bucketCount;
    this.#buckets = this.#buckets.filter(({ startedAt }) => startedAt >= oldest);
  }
}
