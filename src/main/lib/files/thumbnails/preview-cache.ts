import { stat } from 'node:fs/promises';

const lifetimeMs = 10 * 60_000;

/** Keeps previews until they age or their file changes. */
export class PreviewCache<Result> {
  readonly #entries = new Map<string, { result: Result; mtimeMs: number; timestamp: number }>();
  readonly #maxEntries: number;

  constructor(maxEntries: number) {
    this.#maxEntries = maxEntries;
  }

  async get(file: string, extract: () => Promise<Result>): Promise<Result> {
    const cached = this.#entries.get(file);
    // The time is read first, so that a change during the extraction invalidates its result.
    const { mtimeMs } = await stat(file).catch((error: unknown) => {
      this.#entries.delete(file);
      throw error;
    });
    if (cached?.mtimeMs === mtimeMs && Date.now() - cached.timestamp < lifetimeMs)
      return cached.result;
    const result = await extract();
    this.#entries.set(file, { result, mtimeMs, timestamp: Date.now() });
    if (this.#entries.size > this.#maxEntries)
      this.#entries.delete(this.#entries.keys().next().value!);
    return result;
  }
}
