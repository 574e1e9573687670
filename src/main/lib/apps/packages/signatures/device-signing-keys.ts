import { mkdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { isRecord } from '#shared/json.ts';
import type { SigningTrust } from './archive-signature.ts';
import {
  emptyCache,
  mergeCacheEntries,
  mergeDirectory,
  parseCache,
  type SigningKeyCache,
} from './key-cache.ts';
import { parseAppSigningJwks } from './signing-keys.ts';

interface Deps {
  /** Holds one record for each signing-key directory. All identities of the device share it. */
  readonly cacheDirectory: string;
  /** The canonical address of the signing-key directory. */
  readonly url: string;
  /** The directory that ships with the product. */
  readonly packaged: unknown;
  readonly fetch: NetworkFetch;
  readonly now: () => number;
  readonly log: Pick<CategoryLogger, 'warn'>;
}

const refreshIntervalMs = 6 * 3_600_000;
/** After a failure, the next package asks again, but not each of a series. */
const retryIntervalMs = 60_000;
const fetchTimeoutMs = 10_000;
const maxDirectoryBytes = 256 * 1024;

/** Knows the keys that sign packages, and tells when one of them is revoked. */
export class DeviceSigningKeys {
  readonly #deps: Deps;
  readonly #queue = new KeyedMutex();
  readonly #revokedKids = new Set<string>();
  readonly #listeners = new Set<(kids: readonly string[]) => void>();
  #cache: SigningKeyCache | undefined;
  #nextRefreshAt = 0;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Calls the listener with the ids of newly revoked keys. Returns a function that removes it. */
  onRevoked(listener: (kids: readonly string[]) => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  /** Returns the trusted keys. If the directory cannot be reached, these are the ones that the device knows. */
  async getTrust(): Promise<SigningTrust> {
    return this.#queue.run('keys', async () => {
      const known = await this.#load();
      const waitMs = this.#nextRefreshAt - this.#deps.now();
      // A longer wait means that the clock was set back.
      const isDue = waitMs <= 0 || waitMs > refreshIntervalMs;
      const cache = isDue ? await this.#refresh(known) : known;
      this.#report(cache.revokedKids);
      return {
        sourceUrl: this.#deps.url,
        keys: cache.pinnedKeys,
        revokedKids: new Set([...cache.revokedKids, ...this.#revokedKids]),
      };
    });
  }

  async #load(): Promise<SigningKeyCache> {
    if (this.#cache) return this.#cache;
    const { packaged, url } = this.#deps;
    const stored = (await this.#readStored()) ?? emptyCache(url);
    this.#cache = mergeDirectory(stored, parseAppSigningJwks(packaged), null);
    this.#nextRefreshAt = (stored.fetchedAt ?? 0) + refreshIntervalMs;
    return this.#cache;
  }

  async #refresh(known: SigningKeyCache): Promise<SigningKeyCache> {
    const { now, log } = this.#deps;
    try {
      const fetched = mergeDirectory(known, parseAppSigningJwks(await this.#fetch()), now());
      // Another instance of the application may have learnt something in the meantime.
      const stored = await this.#readStored();
      this.#cache = stored ? mergeCacheEntries([fetched, stored]) : fetched;
      this.#nextRefreshAt = now() + refreshIntervalMs;
      await this.#store(this.#cache);
    } catch (error) {
      this.#nextRefreshAt = now() + retryIntervalMs;
      log.warn('NKAPP signing directory unavailable', { error: errorMessage(error) });
    }
    return this.#cache ?? known;
  }

  async #fetch(): Promise<Uint8Array> {
    const { fetch, url } = this.#deps;
    const signal = AbortSignal.timeout(fetchTimeoutMs);
    const response = await fetch(url, { redirect: 'error', signal });
    if (!response.ok) throw new Error(`HTTP ${response.status}`);
    return readBoundedBody(response, maxDirectoryBytes);
  }

  #report(revokedKids: readonly string[]): void {
    const news = revokedKids.filter((kid) => !this.#revokedKids.has(kid));
    if (news.length === 0) return;
    for (const kid of news) this.#revokedKids.add(kid);
    for (const listener of this.#listeners) listener(news);
  }

  get #file(): string {
    const { cacheDirectory, url } = this.#deps;
    return path.join(cacheDirectory, `${sha256Hex(url)}.json`);
  }

  async #readStored(): Promise<SigningKeyCache | undefined> {
    const { url, log } = this.#deps;
    try {
      const record: unknown = JSON.parse(await readFile(this.#file, 'utf8'));
      const keys = parseAppSigningJwks({ keys: isRecord(record) ? record.keys : undefined });
      return parseCache(record, url, keys);
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') {
        log.warn('Failed to read the known signing keys', { error: errorMessage(error) });
      }
      return undefined;
    }
  }

  async #store(cache: SigningKeyCache): Promise<void> {
    await mkdir(this.#deps.cacheDirectory, { recursive: true });
    await writeFileAtomic(this.#file, JSON.stringify(cache));
  }
}
