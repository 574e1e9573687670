import { readFileSync } from 'node:fs';
import { mkdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import { formatErrorDetail } from '#main/lib/extensions/skill-hub/network-errors.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { MarketServer } from '#shared/mcp/market.ts';
import type { CatalogConnector, MarketCatalog } from '#shared/skill-hub/static-catalog.ts';
import {
  catalogToServers,
  type McpLazyLoadMetadata,
  parseCatalog,
  parseMetadata,
} from './documents.ts';
import type { MarketSource, MarketSources } from './sources.ts';

export type RefreshReason = 'startup' | 'periodic' | 'manual';

interface Deps {
  sources: MarketSources;
  fetch: NetworkFetch;
  /** Reports a request that failed with an HTTP status. */
  trackFailure: (failure: { failureType: 'http_error'; httpStatus: number; url: string }) => void;
  log: CategoryLogger;
}

interface Document<Content> {
  content?: Content;
  text?: string;
}

const REFRESH_INTERVAL_MS = 6 * 60 * 60_000;
const FETCH_TIMEOUT_MS = 15_000;
const maxDocumentBytes = 8 * 1024 * 1024;

/** Keeps the static catalogue of connectors up to date, with a copy on disk for the next start. */
export class McpMarketCatalog {
  readonly #deps: Deps;
  readonly #refreshed = new Emitter<RefreshReason>();
  readonly #catalog: Document<MarketCatalog> = {};
  readonly #metadata: Document<McpLazyLoadMetadata> = {};
  #index: { catalog: MarketCatalog; servers: Map<string, MarketServer> } | undefined;
  #timer: NodeJS.Timeout | undefined;
  #isStopped = false;

  /** Fires after each refresh, even if it has changed nothing. */
  readonly onRefreshed = this.#refreshed.on;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Refreshes the catalogue now and from then on periodically. A second start adds no timer. */
  async startMcpMarketCatalogRefresh(): Promise<void> {
    this.#isStopped = false;
    await this.refresh('startup');
    if (this.#timer || this.#isStopped) return;
    this.#timer = setInterval(() => void this.refresh('periodic'), REFRESH_INTERVAL_MS).unref();
    const fields = { intervalMs: REFRESH_INTERVAL_MS };
    this.#deps.log.info('Market MCP catalog periodic refresh scheduled', fields);
  }

  readonly stopMcpMarketCatalogRefresh = (): void => {
    this.#isStopped = true;
    clearInterval(this.#timer);
    this.#timer = undefined;
  };

  /** Never rejects: without an answer, the cached documents stay. */
  async refresh(
    reason: RefreshReason,
  ): Promise<{ catalog: { updated: boolean }; metadata: { updated: boolean } }> {
    const [catalog, metadata] = await Promise.all([
      this.refreshMarketCatalogOnce(reason),
      this.refreshMarketMetadataOnce(reason),
    ]);
    this.#refreshed.emit(reason);
    return { catalog, metadata };
  }

  async refreshMarketCatalogOnce(reason: RefreshReason): Promise<{ updated: boolean }> {
    const { sources } = this.#deps;
    const findSource = () => sources.getEffectiveMarketCatalogSource(reason);
    return this.#refreshDocument(this.#catalog, parseCatalog, findSource, reason);
  }

  async refreshMarketMetadataOnce(reason: RefreshReason): Promise<{ updated: boolean }> {
    const { sources } = this.#deps;
    const findSource = () => sources.getEffectiveMarketMetadataSource(reason);
    return this.#refreshDocument(this.#metadata, parseMetadata, findSource, reason);
  }

  /** Reads the configured catalogue anew. Unlike a refresh, it reports every failure. */
  async readMarketMcpDefinitions(signal?: AbortSignal): Promise<MarketServer[]> {
    signal?.throwIfAborted();
    const source = this.#deps.sources.getMarketCatalogSource();
    const text =
      source.type === 'localFile'
        ? await readFile(source.filePath, { encoding: 'utf8', signal })
        : await this.#fetchText(source.url, signal);
    signal?.throwIfAborted();
    const catalog = parseCatalog(text);
    if (!catalog) throw new Error('Invalid MCP market catalog');
    return catalogToServers(catalog, this.#deps.log);
  }

  getMarketMcpServerByIdSync(id: string): MarketServer | undefined {
    const catalog = this.#loadCatalogSync();
    if (!catalog) return undefined;
    if (this.#index?.catalog !== catalog) {
      const servers = catalogToServers(catalog, this.#deps.log);
      this.#index = { catalog, servers: new Map(servers.map((server) => [server.id, server])) };
    }
    return this.#index.servers.get(id);
  }

  getMarketConnectorByServerIdSync(serverId: string): CatalogConnector | undefined {
    return this.#loadCatalogSync()?.connectors.find(({ items }) =>
      items.some(({ mcpConfig }) => mcpConfig?.serverName === serverId),
    );
  }

  /** Returns how much of a tool's description the market wants shown, if it says so. */
  getToolDescriptionMaxChars(serverName: string): number | undefined {
    const { toolDescriptionMaxCharsByServer: limits = {} } = this.#metadata.content ?? {};
    return Object.hasOwn(limits, serverName) ? limits[serverName] : undefined;
  }

  async #refreshDocument<Content>(
    document: Document<Content>,
    parse: (text: string) => Content | undefined,
    findSource: () => Promise<MarketSource>,
    reason: RefreshReason,
  ): Promise<{ updated: boolean }> {
    const { log } = this.#deps;
    const adopt = (text: string): boolean => {
      const content = parse(text);
      if (!content) throw new Error('Invalid document');
      const updated = text !== document.text;
      Object.assign(document, { content, text });
      return updated;
    };
    let source: MarketSource | undefined;
    try {
      source = await findSource();
      if (source.type === 'localFile') {
        return { updated: adopt(await readFile(source.filePath, 'utf8')) };
      }
      const text = await this.#fetchText(source.url);
      const updated = adopt(text);
      await mkdir(path.dirname(source.cachePath), { recursive: true });
      await writeFileAtomic(source.cachePath, text);
      return { updated };
    } catch (error) {
      const fields = { reason, error: formatErrorDetail(error) };
      log.warn('Failed to refresh the connector market, using the cache', fields);
    }
    if (document.content) return { updated: false };
    for (const file of [source?.cachePath, source?.fallbackCachePath]) {
      const text = file && (await readFile(file, 'utf8').catch(() => undefined));
      if (text && parse(text)) return { updated: adopt(text) };
    }
    return { updated: false };
  }

  async #fetchText(url: string, signal?: AbortSignal): Promise<string> {
    return withDeadline(
      FETCH_TIMEOUT_MS,
      async (deadline) => {
        const response = await this.#deps.fetch(url, { signal: deadline });
        if (!response.ok) {
          await response.body?.cancel();
          const { status } = response;
          this.#deps.trackFailure({ failureType: 'http_error', httpStatus: status, url });
          throw new Error(`MCP market catalog request failed: ${status}`);
        }
        return new TextDecoder().decode(await readBoundedBody(response, maxDocumentBytes));
      },
      { signal, what: 'The connector market' },
    );
  }

  /** Before the first refresh has ended, the copy of an earlier run is used. */
  #loadCatalogSync(): MarketCatalog | undefined {
    if (this.#catalog.content) return this.#catalog.content;
    const { cachePath, fallbackCachePath } = this.#deps.sources.getMarketCatalogSource();
    for (const file of [cachePath, fallbackCachePath]) {
      if (!file) continue;
      try {
        const catalog = parseCatalog(readFileSync(file, 'utf8'));
        if (catalog) return (this.#catalog.content = catalog);
      } catch {
        // Without a copy there is no catalogue yet.
      }
    }
    return undefined;
  }
}
