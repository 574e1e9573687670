import { pluginsPath } from '#shared/extension-market/paths.ts';
import type { FeaturedMarketIds } from '#shared/extension-market/plugin-records.ts';
import type { MarketListQuery } from '#shared/extension-market/skill-records.ts';
import { CodedError } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { MarketCategory } from '#shared/mcp/market.ts';
import { hubPluginSchema, toDesktop } from '../skill-hub/desktop-records.ts';
import {
  convertItems,
  type HubMarketReader,
  type MarketContext,
} from '../skill-hub/hub-market-reader.ts';
import {
  MarketRequests,
  type MarketRequestDeps,
  type RequestTracker,
} from '../skill-market/market-requests.ts';
import { matchesFeaturedExpertKitMarketId } from './cloud-plugin.ts';

interface KitRequest {
  timeoutMs: number;
  appModeId?: string;
  beforeSend?: () => void;
}

interface Deps extends MarketRequestDeps {
  getBaseUrl: () => string;
  hub: HubMarketReader;
  /** Reads the connectors of an expert kit, where the market's API can tell them. */
  fetchExpertKitConnectorRefs?: (kitId: string, request: KitRequest) => Promise<string[]>;
}

export interface PluginListResponse {
  plugins: unknown[];
  pages: { current_page: number; page_size?: number; total_size: number };
}

export type PluginQuery = MarketListQuery & { page: number; pageSize: number };

const kitTimeoutMs = 5000;

/** Reads the public plugin market. */
export class PluginApiClientImpl extends MarketRequests {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    super(deps);
    this.#deps = deps;
  }

  async listPlugins(
    query: PluginQuery,
    context?: MarketContext,
    tracker?: RequestTracker,
  ): Promise<PluginListResponse> {
    const { hub } = this.#deps;
    const beforeSend = context?.assertCurrent;
    const page = await this.fetchWithRetry(() => hub.readPage('plugin', query, context), {
      tracker,
      source: 'hub',
      beforeSend,
    });
    return {
      plugins: convertItems(page.items, toPluginResponse, this.#deps.log),
      pages: { current_page: page.page, page_size: page.pageSize, total_size: page.total },
    };
  }

  /** A plugin of a featured list is asked for by its id in the market. */
  async getPluginDetail(
    pluginId: string,
    context?: MarketContext,
    featuredIds?: FeaturedMarketIds,
  ): Promise<unknown> {
    const id = featuredIds?.externalRef ?? pluginId;
    const { hub } = this.#deps;
    const options = { kind: 'detail', source: 'hub', beforeSend: context?.assertCurrent } as const;
    return toPluginResponse(
      await this.fetchWithRetry(() => hub.readDetail('plugin', id, context), options),
    );
  }

  listCategories(context?: MarketContext): Promise<MarketCategory[]> {
    return this.#deps.hub.readCategories('plugin', context);
  }

  /** Returns the ids of the connectors that belong to an expert kit. */
  async getExpertKitConnectorRefs(
    pluginId: string,
    appModeId?: string,
    featuredIds?: FeaturedMarketIds,
    beforeSend?: () => void,
  ): Promise<string[]> {
    const { fetchExpertKitConnectorRefs, timeoutMs } = this.#deps;
    if (featuredIds && !matchesFeaturedExpertKitMarketId(featuredIds, pluginId)) {
      throw new CodedError('PLUGIN_MARKET_IDENTITY_MISMATCH');
    }
    if (!fetchExpertKitConnectorRefs) return [];
    const request = { timeoutMs: Math.min(timeoutMs, kitTimeoutMs), appModeId, beforeSend };
    try {
      return await fetchExpertKitConnectorRefs(featuredIds?.uuid ?? pluginId, request);
    } catch {
      beforeSend?.();
      const legacyId = featuredIds?.externalRef ?? pluginId;
      return this.#readLegacyConnectorRefs(legacyId, appModeId, beforeSend);
    }
  }

  async #readLegacyConnectorRefs(
    legacyId: string,
    appModeId: string | undefined,
    beforeSend: (() => void) | undefined,
  ): Promise<string[]> {
    const path = `${pluginsPath}/${encodeURIComponent(legacyId)}`;
    const request = { method: 'GET', path, appModeId, assertCurrent: beforeSend };
    const plugin = await this.request('Expert kit', request);
    const connectors: unknown[] =
      isRecord(plugin) && Array.isArray(plugin.connectors) ? plugin.connectors : [];
    return connectors.flatMap((connector) =>
      isRecord(connector) && typeof connector.id === 'string' ? [connector.id] : [],
    );
  }
}

/** The hub's record, in the form that all of the market's services share. */
function toPluginResponse(item: unknown): unknown {
  const plugin = hubPluginSchema.parse(item);
  const { folder_name, visible_industries } = plugin;
  return { ...toDesktop(plugin), folder_name, visible_industries };
}
