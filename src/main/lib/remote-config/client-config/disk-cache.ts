import { existsSync, readFileSync, rmSync } from 'node:fs';
import { mkdir, readdir, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { deepFreeze } from '#shared/profile/merge.ts';
import type { CacheScope } from './sources/source-strategy.ts';

const CACHE_SCHEMA_VERSION = 1;
/** Keeps the files of this many identities, so that switching between them also works offline. */
const keptFileCount = 16;

const fullSnapshotSchema = z.object({
  generation: z.int().positive(),
  serverVersion: z.int().positive().optional(),
  fetchedAt: z.number().positive(),
  contentHash: z.string().regex(/^[0-9a-f]{64}$/),
  etag: z.string().optional(),
  config: z.record(z.string(), z.unknown()),
});

/** A whole configuration document as the primary source delivered it. */
export type FullSnapshot = z.infer<typeof fullSnapshotSchema>;

/** Keeps the last full snapshot of each scope in a file. */
export class ClientConfigDiskCache {
  readonly #directory: string;
  readonly #log: CategoryLogger;
  readonly #writes = new KeyedMutex();

  constructor(deps: { directory: string; log: CategoryLogger }) {
    this.#directory = deps.directory;
    this.#log = deps.log;
  }

  /** Reads synchronously, so that the organisation's policies apply before any work starts. Never throws. */
  readClientConfigCache(scope: CacheScope): FullSnapshot | undefined {
    const file = this.#fileOf(scope);
    if (!existsSync(file)) return undefined;
    try {
      const snapshot = parseDiskCache(JSON.parse(readFileSync(file, 'utf8')), scope);
      if (snapshot) return snapshot;
      this.#log.warn('Client config cache invalid, discarding');
    } catch (error) {
      this.#log.warn('Failed to read client config cache', { error: errorMessage(error) });
    }
    this.clearClientConfigCache(scope);
    return undefined;
  }

  writeClientConfigCache(scope: CacheScope, snapshot: FullSnapshot): Promise<void> {
    return this.#writes.run('', async () => {
      await mkdir(this.#directory, { recursive: true, mode: 0o700 });
      const record = { ...headerOf(scope), ...snapshot };
      await writeFileAtomic(this.#fileOf(scope), JSON.stringify(record));
    });
  }

  /** Never throws: a file that stays is rejected again at the next start. */
  clearClientConfigCache(scope: CacheScope): void {
    try {
      rmSync(this.#fileOf(scope), { force: true });
    } catch (error) {
      this.#log.debug('Failed to delete client config cache', { error: errorMessage(error) });
    }
  }

  /** Deletes the files that were written longest ago, but never that of `scope`. */
  pruneClientConfigCache(scope: CacheScope): Promise<void> {
    return this.#writes.run('', async () => {
      const others = (await readdir(this.#directory))
        .map((name) => path.join(this.#directory, name))
        .filter((file) => file !== this.#fileOf(scope));
      const dated = await Promise.all(
        others.map(async (file) => ({ file, writtenAt: (await stat(file)).mtimeMs })),
      );
      const outdated = dated.toSorted((a, b) => b.writtenAt - a.writtenAt).slice(keptFileCount - 1);
      await Promise.all(outdated.map(({ file }) => rm(file, { force: true })));
    });
  }

  #fileOf(scope: CacheScope): string {
    return path.join(this.#directory, `${canonicalJsonDigest(scope)}.json`);
  }
}

function headerOf(scope: CacheScope) {
  return {
    schemaVersion: CACHE_SCHEMA_VERSION,
    sourceId: scope.sourceId,
    scopeFingerprint: canonicalJsonDigest(scope),
  };
}

function parseDiskCache(raw: unknown, scope: CacheScope): FullSnapshot | undefined {
  const snapshot = fullSnapshotSchema.safeParse(raw).data;
  const isOurs = ([name, expected]: [string, unknown]): boolean =>
    (raw as Record<string, unknown>)[name] === expected;
  return snapshot && Object.entries(headerOf(scope)).every(isOurs)
    ? deepFreeze(snapshot)
    : undefined;
}
