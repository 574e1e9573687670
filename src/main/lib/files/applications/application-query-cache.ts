import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';

const lifetimeMs = 300_000;
const maxEntries = 128;
const log = createCategoryLogger('FileApplications');

/** Caches successful queries. They run one at a time, because each starts several programs. */
export class ApplicationQueryCache<Result extends { success: boolean }> {
  readonly #results = new Map<string, { result: Result; timestamp: number }>();
  readonly #pending = new SingleFlight<string, Result>();
  readonly #mutex = new KeyedMutex();

  async queryApplications(cacheKey: string, query: () => Promise<Result>): Promise<Result> {
    const cached = this.#results.get(cacheKey);
    if (cached && Date.now() - cached.timestamp < lifetimeMs) {
      log.debug('Returning cached system applications', { cacheKey });
      return cached.result;
    }
    return this.#pending.run(cacheKey, async () => {
      const result = await this.#mutex.run('query', query);
      if (result.success) this.#results.set(cacheKey, { result, timestamp: Date.now() });
      if (this.#results.size > maxEntries) this.#results.delete(this.#results.keys().next().value!);
      return result;
    });
  }

  clear(): void {
    this.#results.clear();
  }
}
