/** Grants a number of tokens at once, and refills steadily. Times are in milliseconds. */
export class TokenBucket {
  readonly #options: { capacity: number; refillPerSecond: number };
  #tokens: number;
  #lastRefillAt: number;

  constructor(options: { capacity: number; refillPerSecond: number }, now: number) {
    this.#options = options;
    this.#tokens = options.capacity;
    this.#lastRefillAt = now;
  }

  tryTake(now: number): boolean {
    const { capacity, refillPerSecond } = this.#options;
    const elapsed = now - this.#lastRefillAt;
    // The clock may have been set back.
    if (elapsed > 0) {
      this.#tokens = Math.min(capacity, this.#tokens + (elapsed / 1000) * refillPerSecond);
      this.#lastRefillAt = now;
    }
    if (this.#tokens < 1) return false;
    this.#tokens -= 1;
    return true;
  }
}
