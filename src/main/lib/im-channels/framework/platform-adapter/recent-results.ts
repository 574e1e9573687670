const defaultLimit = 1000;

/** Remembers what became of the latest messages, so that a repeated one is recognised. */
export class RecentResults<Value> {
  readonly #results = new Map<string, Value>();
  readonly #limit: number;

  constructor(limit = defaultLimit) {
    this.#limit = limit;
  }

  /** Returns undefined for a message without a key. */
  get(key: string | undefined): Value | undefined {
    return key === undefined ? undefined : this.#results.get(key);
  }

  set(key: string | undefined, value: Value): void {
    if (key === undefined) return;
    this.#results.set(key, value);
    const [oldest] = this.#results.keys();
    if (this.#results.size > this.#limit && oldest !== undefined) this.#results.delete(oldest);
  }
}
