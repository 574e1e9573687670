import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { redactJid } from '../jids.ts';
import type { GroupMetadata } from '../library/whatsapp-library.ts';

type FetchMetadata = (groupJid: string) => Promise<GroupMetadata>;

export const CACHE_TTL_MS = 5 * 60_000;
export const MAX_CACHE_SIZE = 200;

/** Remembers the names and members of groups. A failed question is not repeated for a while either. */
export class GroupMetadataCache {
  readonly #log: CategoryLogger;
  readonly #entries = new Map<string, { metadata?: GroupMetadata; fetchedAt: number }>();
  #fetch: FetchMetadata | undefined;

  constructor({ log }: { log: CategoryLogger }) {
    this.#log = log;
  }

  setFetchFunction(fetch: FetchMetadata): void {
    this.#fetch = fetch;
  }

  async get(groupJid: string): Promise<GroupMetadata | undefined> {
    const entry = this.#entries.get(groupJid);
    if (entry && Date.now() - entry.fetchedAt < CACHE_TTL_MS) return entry.metadata;
    if (!this.#fetch) {
      this.#log.warn('No connection to fetch group metadata', { group: redactJid(groupJid) });
      return undefined;
    }
    try {
      const metadata = await this.#fetch(groupJid);
      this.set(groupJid, metadata);
      return metadata;
    } catch (error) {
      const data = { group: redactJid(groupJid), error: errorMessage(error) };
      this.#log.warn('Failed to fetch group metadata', data);
      this.set(groupJid, undefined);
      return undefined;
    }
  }

  set(groupJid: string, metadata: GroupMetadata | undefined): void {
    const [oldest] = this.#entries.keys();
    if (this.#entries.size >= MAX_CACHE_SIZE && oldest !== undefined) this.#entries.delete(oldest);
    // A renewed entry becomes the youngest.
    this.#entries.delete(groupJid);
    this.#entries.set(groupJid, { metadata, fetchedAt: Date.now() });
  }

  invalidate(groupJid: string): void {
    this.#entries.delete(groupJid);
  }

  clear(): void {
    this.#entries.clear();
  }

  stats(): { size: number; maxSize: number } {
    return { size: this.#entries.size, maxSize: MAX_CACHE_SIZE };
  }
}
