const TTL_MS = 10 * 60_000;
const MAX_ENTRIES = 2000;

/** Recognises events that arrive again. */
export class SpaceEventDedup {
  /** When each key expires, the oldest first. */
  readonly #seen = new Map<string, number>();

  get size(): number {
    return this.#seen.size;
  }

  /** Returns whether the event is new. */
  check(key: string, now = Date.now()): boolean {
    const known = this.#seen.get(key);
    this.#seen.delete(key);
    if (known !== undefined && known > now) {
      this.#seen.set(key, known);
      return false;
    }
    this.#seen.set(key, now + TTL_MS);
    this.#evict(now);
    return true;
  }

  clear(): void {
    this.#seen.clear();
  }

  #evict(now: number): void {
    for (const isExpected of [(expiry: number) => expiry <= now, () => true])
      for (const [key, expiry] of this.#seen) {
        if (this.#seen.size <= MAX_ENTRIES) return;
        if (isExpected(expiry)) this.#seen.delete(key);
      }
  }
}
