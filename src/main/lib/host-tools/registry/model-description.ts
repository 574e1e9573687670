import { getChatIdentityScope } from '#main/auth/identity/scope.ts';

export type FetchModels = () => Promise<{
  models: readonly { key: string; displayName: string }[];
}>;

export const MODEL_DESCRIPTION_CACHE_TTL_MS = 5 * 60_000;

/** Caches the list of models that some tool definitions quote, so that a listing never waits for it. */
export class ModelDescriptionCache {
  readonly #fetchModels: FetchModels;
  readonly #now: () => number;
  #cached: { text: string; fetchedAt: number; activationId?: string } | undefined;
  #isFetching = false;

  constructor(fetchModels: FetchModels, now: () => number = Date.now) {
    this.#fetchModels = fetchModels;
    this.#now = now;
  }

  /** Returns the model text, which is empty until a fetch has succeeded for the current identity. */
  getText(): string {
    return this.#readOwn()?.text ?? '';
  }

  /** Starts a fetch in the background if the cache is stale and none is running. */
  prefetch(): void {
    const age = this.#now() - (this.#readOwn()?.fetchedAt ?? -Infinity);
    if (this.#isFetching || age < MODEL_DESCRIPTION_CACHE_TTL_MS) return;
    void this.#refresh();
  }

  async #refresh(): Promise<void> {
    const activationId = getChatIdentityScope()?.activationId;
    this.#isFetching = true;
    try {
      const { models } = await this.#fetchModels();
      if (models.length === 0) return;
      const choices = models.map(({ key, displayName }) => `"${key}" (${displayName})`);
      const text = `${choices.join(' | ')}  // Optional`;
      this.#cached = { text, fetchedAt: this.#now(), activationId };
    } catch {
      // The old text stays in use, and the next listing retries.
    } finally {
      this.#isFetching = false;
    }
  }

  #readOwn() {
    const isOwn = this.#cached?.activationId === getChatIdentityScope()?.activationId;
    return isOwn ? this.#cached : undefined;
  }
}
