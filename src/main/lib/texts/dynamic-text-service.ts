import path from 'node:path';
import { resolveOpenApiDomain } from '#main/lib/config/endpoints/domains.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { getDeviceDataPath } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import {
  dynamicTextsPath,
  publishedTextsSchema,
  type TextTables,
  textTablesSchema,
} from '#shared/dynamic-texts.ts';
import { errorMessage } from '#shared/errors.ts';
import { toTextLanguage } from '#shared/locale/texts.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { TextCache } from './text-cache.ts';

interface DynamicTextDeps {
  cache: TextCache;
  getBaseUrl: () => string;
  fetch: NetworkFetch;
  log: CategoryLogger;
}

const fetchTimeoutMs = 10_000;
const maxResponseBytes = 1024 * 1024;

/** Serves the texts that the server publishes, by namespace and language. */
export class DynamicTextService {
  readonly #deps: DynamicTextDeps;
  readonly #loaded = new Map<string, TextTables>();

  constructor(deps: DynamicTextDeps) {
    this.#deps = deps;
  }

  /** Returns the latest known texts, or an empty record. It never waits for the server. */
  getSync(namespace: string, language: string): Readonly<Partial<Record<string, string>>> {
    const tables = this.#loaded.get(namespace) ?? this.#readStored(namespace);
    this.#loaded.set(namespace, tables);
    return tables[toTextLanguage(language)] ?? {};
  }

  /** Fetches a namespace. After a failure, which is only logged, the last good texts stay. */
  async refresh(namespace: string): Promise<void> {
    const { cache, getBaseUrl, log } = this.#deps;
    try {
      const sourceKey = getBaseUrl();
      const url = `${sourceKey}${dynamicTextsPath}?namespace=${encodeURIComponent(namespace)}`;
      const published = await withDeadline(fetchTimeoutMs, (signal) => this.#download(url, signal));
      this.#loaded.set(namespace, published.data);
      await cache.writeDiskCache(namespace, { ...published, sourceKey, fetchedAt: Date.now() });
    } catch (error) {
      log.warn('Failed to fetch dynamic texts', { namespace, error: errorMessage(error) });
    }
  }

  async #download(url: string, signal: AbortSignal) {
    const response = await this.#deps.fetch(url, { signal });
    const body = await readBoundedBody(response, maxResponseBytes);
    if (!response.ok) throw new Error(`HTTP ${response.status}`);
    return publishedTextsSchema.parse(JSON.parse(new TextDecoder().decode(body)));
  }

  #readStored(namespace: string): TextTables {
    const { cache, getBaseUrl } = this.#deps;
    const entry = cache.readDiskCache(namespace);
    const isOurs = entry !== undefined && entry.sourceKey === getBaseUrl();
    const cached = isOurs ? textTablesSchema.safeParse(entry.data).data : undefined;
    return cached ?? cache.loadFallback(namespace) ?? {};
  }
}

let service: DynamicTextService | undefined;

export function getDynamicTextService(): DynamicTextService {
  const log = createCategoryLogger('DynamicTexts');
  service ??= new DynamicTextService({
    cache: new TextCache({
      cacheDirectory: getDeviceDataPath('dynamic-texts'),
      fallbackDirectory: path.join(applicationDirectory(), 'resources/dynamic-texts'),
      log,
    }),
    getBaseUrl: () =>
      getServiceEndpoints().getDeclaredServices()?.dynamicTextBaseUrl ??
      `https://${resolveOpenApiDomain()}`,
    fetch: getNetworkRuntime().getFetch(),
    log,
  });
  return service;
}
