import { mkdir } from 'node:fs/promises';
import { readFileSync } from 'node:fs';
import path from 'node:path';
import * as z from 'zod';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { type TextTables, textTablesSchema } from '#shared/dynamic-texts.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

interface CacheEntry {
  /** Identifies the server that the content came from. */
  sourceKey?: string;
  data: unknown;
  version: string | number;
  fetchedAt: number;
}

interface TextCacheDeps {
  cacheDirectory: string;
  fallbackDirectory: string;
  log: CategoryLogger;
}

const cacheFileSchema = z.object({
  sourceKey: z.string().optional(),
  version: z.union([z.string(), z.number()]),
  updatedAt: z.string().catch(''),
  data: z.unknown().refine((data) => data !== undefined && data !== null),
});

/** Keeps server-delivered content on disk, one file for each namespace. No method throws. */
export class TextCache {
  readonly #deps: TextCacheDeps;

  constructor(deps: TextCacheDeps) {
    this.#deps = deps;
  }

  readDiskCache(namespace: string): CacheEntry | undefined {
    const { cacheDirectory, log } = this.#deps;
    try {
      const stored = cacheFileSchema.safeParse(readJson(cacheDirectory, namespace)).data;
      if (!stored) return undefined;
      const { sourceKey, data, version, updatedAt } = stored;
      const fetchedAt = Date.parse(updatedAt);
      return {
        sourceKey,
        data,
        version,
        fetchedAt: Number.isNaN(fetchedAt) ? Date.now() : fetchedAt,
      };
    } catch (error) {
      log.warn('Failed to read disk cache', { namespace, error: errorMessage(error) });
      return undefined;
    }
  }

  async writeDiskCache(namespace: string, entry: CacheEntry): Promise<void> {
    const { cacheDirectory, log } = this.#deps;
    const { sourceKey, version, fetchedAt, data } = entry;
    try {
      const stored = { sourceKey, version, updatedAt: new Date(fetchedAt).toISOString(), data };
      await mkdir(cacheDirectory, { recursive: true });
      await writeFileAtomic(fileOf(cacheDirectory, namespace), JSON.stringify(stored, null, 2));
      log.debug('Disk cache written', { namespace, version });
    } catch (error) {
      log.warn('Failed to write disk cache', { namespace, error: errorMessage(error) });
    }
  }

  /** Returns the tables that ship with the application, if there are any. */
  loadFallback(namespace: string): TextTables | undefined {
    const { fallbackDirectory, log } = this.#deps;
    try {
      const tables = textTablesSchema.optional().parse(readJson(fallbackDirectory, namespace));
      if (!tables) {
        log.debug('Fallback file not found', { namespace });
        return undefined;
      }
      if (!tables.zh && !tables.en) {
        log.warn('Fallback file empty (no zh or en)', { namespace });
        return undefined;
      }
      const [zh, en] = [tables.zh, tables.en].map((table) => Object.keys(table ?? {}).length);
      log.info('Fallback loaded', { namespace, zh, en });
      return tables;
    } catch (error) {
      log.warn('Failed to load fallback', { namespace, error: errorMessage(error) });
      return undefined;
    }
  }
}

function fileOf(directory: string, namespace: string): string {
  return path.join(directory, `${encodeURIComponent(namespace)}.json`);
}

/** Returns undefined if the file does not exist. */
function readJson(directory: string, namespace: string): unknown {
  try {
    return JSON.parse(readFileSync(fileOf(directory, namespace), 'utf8'));
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}
