import { mkdir, readFile, rm } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';

/** The part of a market's record that the cache reads. */
export interface CachedRecord {
  visibleIndustries?: readonly string[];
}

export interface CachedDetail<Item> {
  item: Item;
  fetchedAt: number;
  /** The industry for which the record was fetched. */
  lookupIndustryCode?: string;
}

export interface IndustryMetadata {
  detail?: { visibleIndustries?: string[]; fetchedAt: number; lookupIndustryCode?: string };
  listVisibleIndustries?: string[];
}

interface Deps<Item> {
  /** Names the records in the file and in the log, for example "skill". */
  kind: 'skill' | 'plugin';
  getFile: () => string;
  getAppModeId: () => string;
  idOf: (item: Item) => string;
  now: () => number;
  log: CategoryLogger;
}

interface ListWriteOptions {
  /** Also updates the industries of single records that the list has. */
  mergeIndustries?: boolean;
  /** The list is not written if this returns false when its turn comes. */
  isCurrent?: () => boolean;
}

const formatVersion = 1;
const listLifetimeMs = 60 * 60_000;

const detailSchema = z.looseObject({
  fetchedAt: z.number().optional(),
  lookupIndustryCode: z.string().optional(),
});

interface CacheFile<Item> {
  lastFetch: number;
  items: Item[];
  listAppModeId?: string;
  details: Record<string, CachedDetail<Item>>;
}

interface Snapshot {
  listAppModeId?: string;
  details: Map<string, NonNullable<IndustryMetadata['detail']>>;
  list: Map<string, string[] | undefined>;
}

/** A read of the file as it is after the given write. */
interface SharedRead<Result> {
  file: string;
  after: Promise<unknown>;
  result: Promise<Result | undefined>;
}

/**
 * Keeps a market's list and single records in a JSON file. Writes run one after another, and a reader sees every write
 * that was requested before it.
 */
export class MarketCache<Item extends CachedRecord> {
  readonly #deps: Deps<Item>;
  #pendingWrite: Promise<unknown> = Promise.resolve();
  #snapshotRead: SharedRead<Snapshot> | undefined;
  #settledRead: SharedRead<CacheFile<Item>> | undefined;

  constructor(deps: Deps<Item>) {
    this.#deps = deps;
  }

  get cacheFilePath(): string {
    return this.#deps.getFile();
  }

  /** Returns the list, or null if it is older than `maxAgeMs` or was fetched in another app mode. */
  async getCachedList(maxAgeMs = listLifetimeMs): Promise<Item[] | null> {
    const { kind, log, now, getAppModeId } = this.#deps;
    try {
      const content = await this.#readSettled();
      if (!content) {
        log.debug('No cache file found');
        return null;
      }
      if (content.listAppModeId !== getAppModeId()) return null;
      const age = now() - content.lastFetch;
      if (age > maxAgeMs) {
        log.debug('Cache expired', { age, maxAge: maxAgeMs });
        return null;
      }
      const { length: count } = content.items;
      log.debug(`Cache hit for ${kind} list`, { count, ageSeconds: Math.floor(age / 1000) });
      return content.items;
    } catch (error) {
      log.warn('Failed to get cached list', { error: errorMessage(error) });
      return null;
    }
  }

  async setCachedList(
    items: Item[],
    { mergeIndustries = true, isCurrent = () => true }: ListWriteOptions = {},
  ): Promise<void> {
    const { kind, log, now, getAppModeId, idOf } = this.#deps;
    const listAppModeId = getAppModeId();
    await this.#write(`Failed to cache ${kind} list`, async (file) => {
      const lastFetch = now();
      const details = { ...(await this.#read(file))?.details };
      for (const item of mergeIndustries ? items : []) {
        const { visibleIndustries } = item;
        const known = details[idOf(item)];
        if (!visibleIndustries || !known) continue;
        details[idOf(item)] = {
          ...known,
          item: { ...known.item, visibleIndustries },
          fetchedAt: lastFetch,
        };
      }
      if (!isCurrent()) return;
      await this.#store(file, { lastFetch, items, listAppModeId, details });
      log.debug(`${capitalize(kind)} list cached`, { count: items.length });
    });
  }

  async getCachedDetail(id: string): Promise<CachedDetail<Item> | null> {
    const { kind, log } = this.#deps;
    try {
      const details = (await this.#readSettled())?.details ?? {};
      const entry = Object.hasOwn(details, id) ? details[id] : undefined;
      if (!entry) return null;
      if (!entry.item || !entry.fetchedAt) {
        log.warn('Invalid cache entry structure', { id });
        return null;
      }
      log.debug(`Cache hit for ${kind}`, { id });
      return entry;
    } catch (error) {
      log.warn(`Failed to get cached ${kind}`, { id, error: errorMessage(error) });
      return null;
    }
  }

  /** Stores the records that `accept` does not reject when the write runs. */
  async setCachedDetails(
    entries: Record<string, CachedDetail<Item>>,
    accept: (id: string) => boolean = () => true,
  ): Promise<void> {
    if (Object.keys(entries).length === 0) return;
    const { kind, log, now } = this.#deps;
    await this.#write(`Failed to cache ${kind} details`, async (file) => {
      const content = (await this.#read(file)) ?? { lastFetch: now(), items: [], details: {} };
      const kept = Object.entries(entries).filter(([id]) => accept(id));
      if (kept.length === 0) return;
      const merged = kept.map(([id, entry]) => [id, mergeEntry(content.details[id], entry)]);
      const details = { ...content.details, ...Object.fromEntries(merged) };
      await this.#store(file, { ...content, details });
      log.debug(`${capitalize(kind)} details cached`, { count: kept.length });
    });
  }

  async clearCache(): Promise<void> {
    await this.#write('Failed to clear cache', async (file) => {
      await rm(file, { force: true });
      this.#deps.log.debug('Cache file deleted');
    });
  }

  /** Returns undefined if the cache changed while it was read. Callers then use the records themselves. */
  async getCachedIndustryMetadata(id: string): Promise<IndustryMetadata | undefined> {
    const file = this.cacheFilePath;
    const after = this.#pendingWrite;
    if (this.#snapshotRead?.file !== file || this.#snapshotRead.after !== after) {
      this.#snapshotRead = { file, after, result: this.#readSnapshot(file, after) };
    }
    const snapshot = await this.#snapshotRead.result;
    if (!snapshot || this.#pendingWrite !== after || this.cacheFilePath !== file) return undefined;
    const detail = snapshot.details.get(id);
    const isListCurrent = snapshot.listAppModeId === this.#deps.getAppModeId();
    const listVisibleIndustries =
      !detail?.visibleIndustries && isListCurrent ? snapshot.list.get(id) : undefined;
    return structuredClone({ detail, listVisibleIndustries });
  }

  async #readSnapshot(file: string, after: Promise<unknown>): Promise<Snapshot | undefined> {
    await after;
    let content: CacheFile<Item> | undefined;
    try {
      content = await this.#read(file);
    } catch {
      this.#snapshotRead = undefined;
      return undefined;
    }
    const { details = {}, items = [], listAppModeId } = content ?? {};
    return {
      listAppModeId,
      details: new Map(
        Object.entries(details).flatMap(([id, { item, fetchedAt, lookupIndustryCode }]) => {
          if (!item || !fetchedAt) return [];
          const visibleIndustries = normalizeIndustries(item.visibleIndustries);
          return [[id, { visibleIndustries, fetchedAt, lookupIndustryCode }]];
        }),
      ),
      list: new Map(
        items.map((item) => [this.#deps.idOf(item), normalizeIndustries(item.visibleIndustries)]),
      ),
    };
  }

  #write(failure: string, work: (file: string) => Promise<void>): Promise<void> {
    const file = this.cacheFilePath;
    const written = this.#pendingWrite.then(() => work(file));
    this.#pendingWrite = written.catch((error: unknown) => {
      this.#deps.log.warn(failure, { error: errorMessage(error) });
    });
    return written;
  }

  /** Readers at the same time share one read, because a large file takes long to parse. */
  #readSettled(): Promise<CacheFile<Item> | undefined> {
    const file = this.cacheFilePath;
    const after = this.#pendingWrite;
    const running = this.#settledRead;
    if (running?.file === file && running.after === after) return running.result;
    const read: SharedRead<CacheFile<Item>> = {
      file,
      after,
      result: after
        .then(() => this.#read(file))
        .finally(() => {
          if (this.#settledRead === read) this.#settledRead = undefined;
        }),
    };
    this.#settledRead = read;
    return read.result;
  }

  /** A file that is missing, damaged or of another format counts as empty: the market has its content. */
  async #read(file: string): Promise<CacheFile<Item> | undefined> {
    let text: string;
    try {
      text = await readFile(file, 'utf8');
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return undefined;
      throw error;
    }
    const { kind } = this.#deps;
    const schema = z.looseObject({
      version: z.literal(formatVersion),
      lastFetch: z.number(),
      [`${kind}s`]: z.array(z.looseObject({})),
      [`${kind}Details`]: z.record(z.string(), detailSchema),
      listAppModeId: z.string().optional(),
    });
    const content = schema.safeParse(parseJson(text)).data as Record<string, unknown> | undefined;
    if (!content) return undefined;
    const details = content[`${kind}Details`] as Record<string, Record<string, unknown>>;
    return {
      lastFetch: content.lastFetch as number,
      items: content[`${kind}s`] as Item[],
      listAppModeId: content.listAppModeId as string | undefined,
      details: Object.fromEntries(
        Object.entries(details).map(([id, { [kind]: item, ...entry }]) => [
          id,
          { ...entry, item } as CachedDetail<Item>,
        ]),
      ),
    };
  }

  async #store(file: string, { items, details, ...content }: CacheFile<Item>): Promise<void> {
    const { kind } = this.#deps;
    const entries = Object.entries(details).map(([id, { item, ...entry }]) => [
      id,
      { [kind]: item, ...entry },
    ]);
    const record = {
      version: formatVersion,
      ...content,
      [`${kind}s`]: items,
      [`${kind}Details`]: Object.fromEntries(entries),
    };
    await mkdir(path.dirname(file), { recursive: true, mode: 0o700 });
    await writeFileAtomic(file, JSON.stringify(record));
  }
}

export function normalizeIndustries(codes: readonly string[] | undefined): string[] | undefined {
  return codes && Array.from(new Set(codes.map((code) => code.trim()).filter(Boolean)));
}

/** A record without industries keeps those that are known. */
function mergeEntry<Item extends CachedRecord>(
  known: CachedDetail<Item> | undefined,
  { item, ...entry }: CachedDetail<Item>,
): CachedDetail<Item> {
  const visibleIndustries = item.visibleIndustries ?? known?.item.visibleIndustries;
  return { ...entry, item: { ...item, ...(visibleIndustries && { visibleIndustries }) } };
}

function capitalize(text: string): string {
  return text.charAt(0).toUpperCase() + text.slice(1);
}
