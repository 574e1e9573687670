import { mkdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { parseJson } from '#shared/json.ts';

const createSchema = () =>
  z.record(z.string(), z.object({ addresses: z.array(z.ipv4()), expiresAt: z.number() }));
type Entries = z.infer<ReturnType<typeof createSchema>>;

/** Cached addresses are the last resort during an outage, so they outlive their time to live. */
const leastLifetimeMs = 7 * 24 * 60 * 60 * 1000;
const maxEntries = 200;

/** Persists the addresses that last worked, for the next start and for outages of the HTTP-DNS service. */
export class DNSCacheStore {
  readonly #directory: () => string;
  #entries: Promise<Entries> | undefined;

  constructor({ cacheDir }: { cacheDir: () => string }) {
    this.#directory = cacheDir;
  }

  async lookup(accountId: string, host: string): Promise<string[]> {
    const entry = (await this.#read())[keyOf(accountId, host)];
    return entry && entry.expiresAt > Date.now() ? entry.addresses : [];
  }

  async store(
    accountId: string,
    host: string,
    addresses: readonly string[],
    ttlSeconds = 0,
  ): Promise<void> {
    const entries = await this.#read();
    const key = keyOf(accountId, host);
    const known = entries[key];
    const staysLong = known && known.expiresAt - Date.now() > leastLifetimeMs / 2;
    if (staysLong && known.addresses.join() === addresses.join()) return;

    delete entries[key];
    for (const old of Object.keys(entries).slice(0, 1 - maxEntries)) delete entries[old];
    const expiresAt = Date.now() + Math.max(ttlSeconds * 1000, leastLifetimeMs);
    entries[key] = { addresses: [...addresses], expiresAt };
    await mkdir(this.#directory(), { recursive: true, mode: 0o700 });
    await writeFileAtomic(this.#file(), JSON.stringify(entries));
  }

  async countEntries(): Promise<number> {
    return Object.keys(await this.#read()).length;
  }

  /** Drops the in-memory copy, so that the next lookup reads the file again. */
  resetMemory(): void {
    this.#entries = undefined;
  }

  #read(): Promise<Entries> {
    this.#entries ??= readFile(this.#file(), 'utf8').then(
      (text) => createSchema().safeParse(parseJson(text)).data ?? {},
      () => ({}),
    );
    return this.#entries;
  }

  #file(): string {
    return path.join(this.#directory(), 'dns-cache.json');
  }
}

/** Returns a hashed key, because the account id is a secret. */
function keyOf(accountId: string, host: string): string {
  return sha256Hex(`${accountId}/${host}`);
}
