import { toExactJson } from '#shared/cloud-schedules/exact-json.ts';

const maxBytes = 5 * 1024 * 1024;
const maxEntries = 128;
const lifetimeMs = 15_000;

interface Entry {
  value: object;
  bytes: number;
  expiresAt: number;
}

/** Keeps answers of the scheduler for a moment, so that windows that refresh themselves share their requests. */
export class SchedulerReadCache {
  readonly #now: () => number;
  /** The oldest entry is the first. */
  readonly #entries = new Map<string, Entry>();
  #bytes = 0;
  #epoch = 0;

  constructor(now: () => number = Date.now) {
    this.#now = now;
  }

  /** Changes with each invalidation. */
  get epoch(): number {
    return this.#epoch;
  }

  get(key: string): object | undefined {
    const entry = this.#entries.get(key);
    if (!entry) return undefined;
    if (entry.expiresAt > this.#now()) return entry.value;
    this.remove(key);
    return undefined;
  }

  /** Ignores a value whose read began in an earlier epoch. */
  set(key: string, value: object, epoch: number): void {
    const bytes = Buffer.byteLength(toExactJson(value));
    if (epoch !== this.#epoch || bytes > maxBytes) return;
    this.remove(key);
    for (const oldest of this.#entries.keys()) {
      if (this.#entries.size < maxEntries && this.#bytes + bytes <= maxBytes) break;
      this.remove(oldest);
    }
    this.#entries.set(key, { value, bytes, expiresAt: this.#now() + lifetimeMs });
    this.#bytes += bytes;
  }

  remove(key: string): void {
    this.#bytes -= this.#entries.get(key)?.bytes ?? 0;
    this.#entries.delete(key);
  }

  invalidate(): void {
    this.#epoch += 1;
    this.#entries.clear();
    this.#bytes = 0;
  }
}
