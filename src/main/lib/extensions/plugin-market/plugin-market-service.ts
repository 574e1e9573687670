import { readFile } from 'node:fs/promises';
import type { FeaturedMarketIds } from '#shared/extension-market/plugin-records.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { CachedDetail, MarketCache } from '../skill-market/cache/market-cache.ts';
import { MetadataRefresh, type ReadToken } from '../skill-market/cache/metadata-refresh.ts';
import { convertItems, type MarketContext } from '../skill-hub/hub-market-reader.ts';
import type { RequestTracker } from '../skill-market/market-requests.ts';
import {
  apiResponseToCloudPlugin,
  type CloudPlugin,
  matchesFeaturedExpertKitMarketId,
  withMarketSource,
} from './cloud-plugin.ts';
import type { PluginApiClientImpl, PluginQuery } from './plugin-api-client.ts';

interface Deps {
  api: Pick<PluginApiClientImpl, 'getPluginDetail' | 'listPlugins'>;
  cache: Pick<
    MarketCache<CloudPlugin>,
    | 'getCachedDetail'
    | 'getCachedIndustryMetadata'
    | 'getCachedList'
    | 'setCachedDetails'
    | 'setCachedList'
  >;
  /** Returns the file of a local catalogue that takes the market's place, if there is one. */
  getLocalDataFile: () => string | undefined;
  now: () => number;
  log: CategoryLogger;
}

export interface PluginPage {
  plugins: CloudPlugin[];
  totalSize: number;
  currentPage: number;
  pageSize: number;
}

const defaultPageSize = 50;
export const defaultPagination = { page: 1, pageSize: defaultPageSize };

/** Reads the catalogue of the public plugin market. */
export class PluginMarketServiceImpl {
  readonly metadataRefresh = new MetadataRefresh();
  readonly #deps: Deps;
  #localDataCache: Promise<CloudPlugin[]> | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  get mode(): 'local' | 'remote' {
    return this.#deps.getLocalDataFile() === undefined ? 'remote' : 'local';
  }

  /** Lists all plugins, from the cache if it is recent or the market cannot be reached. */
  async list(tracker?: RequestTracker): Promise<CloudPlugin[]> {
    if (this.mode === 'local') return this.listLocal();
    const { cache } = this.#deps;
    const recent = await cache.getCachedList();
    if (recent) {
      tracker?.sourceResult?.('cache', true);
      return recent;
    }
    try {
      return await this.refreshCache(tracker);
    } catch (error) {
      const old = await cache.getCachedList(Infinity);
      if (!old) throw error;
      tracker?.sourceResult?.('cache', true, true);
      return old;
    }
  }

  listForIndustry(industry: MarketContext, tracker?: RequestTracker): Promise<CloudPlugin[]> {
    return this.fetchAllFromApi(defaultPagination, tracker, industry);
  }

  async listPaginated(query: PluginQuery, industry?: MarketContext): Promise<PluginPage> {
    if (this.mode === 'remote') return this.fetchFromApi(query, undefined, industry);
    const { page, pageSize, keyword = '', category } = query;
    const matching = (await this.listLocal()).filter(
      (plugin) =>
        (!category || plugin.category?.code === category) &&
        [plugin.name, plugin.nameCn, plugin.description, plugin.descriptionCn]
          .join('\n')
          .toLowerCase()
          .includes(keyword.trim().toLowerCase()),
    );
    const plugins = matching.slice((page - 1) * pageSize, page * pageSize);
    return { plugins, totalSize: matching.length, currentPage: page, pageSize };
  }

  listLocal(): Promise<CloudPlugin[]> {
    return this.loadLocalMarketData();
  }

  async refreshCache(tracker?: RequestTracker): Promise<CloudPlugin[]> {
    const { cache, log } = this.#deps;
    if (this.mode === 'local') {
      log.debug('Skipping plugin cache refresh in local market mode');
      return this.listLocal();
    }
    log.debug('Refreshing plugin cache');
    const token = this.metadataRefresh.captureRead();
    try {
      const plugins = await this.fetchAllFromApi(defaultPagination, tracker);
      await cache.setCachedList(plugins, {
        mergeIndustries: false,
        isCurrent: () => this.metadataRefresh.isCurrent(token),
      });
      log.debug('Cache refreshed successfully', { count: plugins.length });
      return plugins;
    } catch (error) {
      log.warn('Failed to refresh cache', { error: errorMessage(error) });
      throw error;
    }
  }

  async getDetail(
    pluginId: string,
    industry?: MarketContext,
    featuredIds?: FeaturedMarketIds,
  ): Promise<CloudPlugin> {
    if (featuredIds && !industry) throw new Error('Industry selection changed');
    if (this.mode === 'local') return this.#findLocal(pluginId);
    const token = this.metadataRefresh.captureRead();
    industry?.assertCurrent();
    const response = await this.#deps.api.getPluginDetail(pluginId, industry, featuredIds);
    const [plugin] = withMarketSource([apiResponseToCloudPlugin(response)], 'server');
    const { marketPluginId } = plugin!;
    if (industry) {
      industry.assertCurrent();
      const isExpected =
        marketPluginId === pluginId ||
        (featuredIds && matchesFeaturedExpertKitMarketId(featuredIds, marketPluginId));
      if (!isExpected) throw new CodedError('PLUGIN_MARKET_IDENTITY_MISMATCH');
    } else if (marketPluginId === pluginId) {
      await this.cacheIndustryMetadata([plugin!], token);
    }
    return plugin!;
  }

  /** Returns the industries that show the plugin, as far as they are known, and always refreshes them meanwhile. */
  async getIndustryMetadata(pluginId: string): Promise<{ visibleIndustries?: readonly string[] }> {
    const { cache } = this.#deps;
    const known = await cache.getCachedIndustryMetadata(pluginId);
    let visible = known?.detail?.visibleIndustries ?? known?.listVisibleIndustries;
    if (!known) {
      visible = (await cache.getCachedDetail(pluginId))?.item.visibleIndustries;
      visible ??= (await cache.getCachedList(Infinity))?.find(
        ({ marketPluginId }) => marketPluginId === pluginId,
      )?.visibleIndustries;
    }
    this.metadataRefresh.refreshInBackground(pluginId, () =>
      this.refreshIndustryMetadata(pluginId),
    );
    return visible ? { visibleIndustries: visible } : {};
  }

  async refreshIndustryMetadata(pluginId: string): Promise<void> {
    try {
      const { marketPluginId, visibleIndustries } = await this.getDetail(pluginId);
      if (marketPluginId !== pluginId) throw new CodedError('PLUGIN_MARKET_IDENTITY_MISMATCH');
      if (!visibleIndustries) throw new CodedError('PLUGIN_INDUSTRY_METADATA_MISSING');
    } catch (error) {
      const fields = { pluginId, error: errorMessage(error) };
      const message = 'Public plugin metadata refresh failed; using existing cache';
      this.#deps.log.debug(message, fields);
      throw error;
    }
  }

  async cacheIndustryMetadata(
    plugins: readonly CloudPlugin[],
    readToken: ReadToken,
  ): Promise<void> {
    const refresh = this.metadataRefresh;
    const kept = plugins.filter(
      ({ marketPluginId, visibleIndustries }) =>
        visibleIndustries && refresh.accept(marketPluginId, readToken),
    );
    if (kept.length === 0) return;
    const fetchedAt = this.#deps.now();
    const entries = kept.map((item): [string, CachedDetail<CloudPlugin>] => [
      item.marketPluginId,
      { item, fetchedAt },
    ]);
    try {
      await this.#deps.cache.setCachedDetails(Object.fromEntries(entries), (id) =>
        refresh.canAccept(id, readToken),
      );
      for (const { marketPluginId } of kept) refresh.markFresh(marketPluginId, readToken);
    } catch (error) {
      const ids = kept.map(({ marketPluginId }) => marketPluginId);
      const fields = { ids, error: errorMessage(error) };
      this.#deps.log.warn('Failed to cache public plugin metadata', fields);
    }
  }

  async fetchFromApi(
    query: PluginQuery,
    tracker?: RequestTracker,
    industry?: MarketContext,
  ): Promise<PluginPage> {
    const token = this.metadataRefresh.captureRead();
    industry?.assertCurrent();
    const { plugins: items, pages } = await this.#deps.api.listPlugins(query, industry, tracker);
    industry?.assertCurrent();
    if (pages.current_page !== query.page) {
      throw new Error('Plugin market pagination did not advance');
    }
    tracker?.sourceResult?.('api', true);
    const converted = convertItems(items, apiResponseToCloudPlugin, this.#deps.log);
    const plugins = withMarketSource(converted, 'server');
    if (!industry) await this.cacheIndustryMetadata(plugins, token);
    return {
      plugins,
      totalSize: pages.total_size,
      currentPage: pages.current_page,
      pageSize: pages.page_size ?? query.pageSize,
    };
  }

  async fetchAllFromApi(
    query: Partial<PluginQuery> = {},
    tracker?: RequestTracker,
    industry?: MarketContext,
  ): Promise<CloudPlugin[]> {
    const request = { ...defaultPagination, ...query };
    const first = await this.fetchFromApi({ ...request, page: 1 }, tracker, industry);
    const plugins = new Map(first.plugins.map((plugin) => [plugin.marketPluginId, plugin]));
    let { pageSize, currentPage } = first;
    pageSize ||= request.pageSize || defaultPageSize;
    while (currentPage * pageSize < first.totalSize) {
      const next = { ...request, page: currentPage + 1, pageSize };
      const page = await this.fetchFromApi(next, tracker, industry);
      const { size } = plugins;
      for (const plugin of page.plugins) plugins.set(plugin.marketPluginId, plugin);
      // A total that is too high would otherwise never be reached.
      if (plugins.size === size) break;
      pageSize = page.pageSize || pageSize;
      currentPage = page.currentPage;
    }
    return Array.from(plugins.values());
  }

  /** Reads the local catalogue once. One that cannot be read is empty until the next start. */
  loadLocalMarketData(): Promise<CloudPlugin[]> {
    this.#localDataCache ??= this.#readLocalMarketData();
    return this.#localDataCache;
  }

  async #readLocalMarketData(): Promise<CloudPlugin[]> {
    const { getLocalDataFile, log } = this.#deps;
    const file = getLocalDataFile();
    if (file === undefined) return [];
    try {
      const data: unknown = JSON.parse(await readFile(file, 'utf8'));
      const items: unknown[] = isRecord(data) && Array.isArray(data.plugins) ? data.plugins : [];
      const converted = convertItems(items, apiResponseToCloudPlugin, log);
      const plugins = withMarketSource(converted, 'local');
      log.info('Local plugin market data loaded', { file, count: plugins.length });
      return plugins;
    } catch (error) {
      log.warn('Failed to load local plugin market data', { file, error: errorMessage(error) });
      return [];
    }
  }

  async #findLocal(pluginId: string): Promise<CloudPlugin> {
    const plugin = (await this.listLocal()).find((one) => one.marketPluginId === pluginId);
    if (!plugin) throw new CodedError('PLUGIN_MARKET_NOT_FOUND');
    return plugin;
  }
}
