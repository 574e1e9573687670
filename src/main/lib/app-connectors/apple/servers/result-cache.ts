interface Entry {
  result: unknown;
  expiresAt: number;
}

const CACHE_TTL_MS = 30_000;

/** Keeps what an application has answered for half a minute, because scripts that read long lists are slow. */
export class ResultCache {
  readonly #entries = new Map<string, Entry>();
  readonly #now: () => number;
  /** Grows with each removal, so that an answer from before it is not stored after it. */
  #revision = 0;

  constructor(now = () => Date.now()) {
    this.#now = now;
  }

  async get<Result>(key: string, load: () => Promise<Result>): Promise<Result> {
    const known = this.#entries.get(key);
    if (known && known.expiresAt > this.#now()) return known.result as Result;
    const revision = this.#revision;
    const result = await load();
    if (revision === this.#revision) {
      this.#entries.set(key, { result, expiresAt: this.#now() + CACHE_TTL_MS });
    }
    return result;
  }

  /** Makes a change, and forgets what was read before it or while it was under way. */
  async change<Result>(
    isObsolete: (key: string) => boolean,
    run: () => Promise<Result>,
  ): Promise<Result> {
    this.#removeWhere(isObsolete);
    try {
      return await run();
    } finally {
      this.#removeWhere(isObsolete);
    }
  }

  #removeWhere(isObsolete: (key: string) => boolean): void {
    this.#revision++;
    for (const key of this.#entries.keys()) if (isObsolete(key)) this.#entries.delete(key);
  }
}
