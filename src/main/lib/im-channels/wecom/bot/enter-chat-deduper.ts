const ENTER_CHAT_DEDUPE_TTL_MS = 60_000;
const ENTER_CHAT_DEDUPE_MAX_ENTRIES = 1000;

/** Remembers for a while who was welcomed, because WeCom can report the same entry more than once. */
export class EnterChatDeduper {
  readonly #ttlMs: number;
  readonly #maxEntries: number;
  /** Until when each key is claimed, in the order of the claims. */
  readonly #claims = new Map<string, number>();

  constructor({
    ttlMs = ENTER_CHAT_DEDUPE_TTL_MS,
    maxEntries = ENTER_CHAT_DEDUPE_MAX_ENTRIES,
  } = {}) {
    this.#ttlMs = ttlMs;
    this.#maxEntries = Math.max(1, maxEntries);
  }

  get size(): number {
    return this.#claims.size;
  }

  /** Returns whether the caller may go on. An empty key is always allowed. */
  tryClaim(key: string, now = Date.now()): boolean {
    if (!key) return true;
    for (const [known, until] of this.#claims) {
      if (until <= now) this.#claims.delete(known);
    }
    if (this.#claims.has(key)) return false;
    this.#claims.set(key, now + this.#ttlMs);
    const [oldest] = this.#claims.keys();
    if (this.#claims.size > this.#maxEntries) this.#claims.delete(oldest!);
    return true;
  }

  clear(): void {
    this.#claims.clear();
  }
}
