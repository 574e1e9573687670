/** Holds the short-lived records of sign-ins in progress, and drops the expired ones. */
export class ExpiringMap<Value> {
  readonly #entries = new Map<string, { value: Value; expiresAt: number }>();
  readonly #lifetimeMs: number;

  constructor(lifetimeMs: number) {
    this.#lifetimeMs = lifetimeMs;
  }

  set(key: string, value: Value): void {
    for (const known of this.#entries.keys()) {
      if (this.get(known) === undefined) this.#entries.delete(known);
    }
    this.#entries.set(key, { value, expiresAt: Date.now() + this.#lifetimeMs });
  }

  get(key: string): Value | undefined {
    const entry = this.#entries.get(key);
    return entry && entry.expiresAt > Date.now() ? entry.value : undefined;
  }

  /** Returns the value and removes it, for records that are valid only once. */
  take(key: string): Value | undefined {
    const value = this.get(key);
    this.#entries.delete(key);
    return value;
  }
}
