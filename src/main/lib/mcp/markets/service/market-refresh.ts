import type { PublicConnectorMarketContext } from '#main/lib/extensions/skill-hub/market-context.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import type { MarketCategory } from '#shared/mcp/market.ts';
import type { McpMarketCatalog } from '../catalog/market-catalog.ts';
import type { ConnectorHubClient } from '../hub/connector-hub-client.ts';
import type { ConnectorMarketService } from '../registry/connector-market-service.ts';
import type { MarketAccess } from './market-access.ts';
import type { MarketLists } from './market-lists.ts';

export interface MarketRefreshResult {
  catalog: { updated: boolean };
  metadata: { updated: boolean };
}

interface Deps {
  catalog: Pick<McpMarketCatalog, 'refresh'>;
  hub: Pick<ConnectorHubClient, 'readCategories'>;
  connectorMarketService: ConnectorMarketService;
  access: MarketAccess;
  lists: MarketLists;
  marketSource: { resolve(): { prefersApi: boolean } };
  usesBizPublicConnectorCatalog: () => boolean;
  captureContext: (industryCode?: string) => PublicConnectorMarketContext;
  appModeId: () => string;
}

/** Refreshes what the application remembers of the connector markets. */
export class MarketRefresh {
  readonly #deps: Deps;
  /** Holds the refresh in flight, which all callers share. */
  readonly #connectorMarketRefresh = new SingleFlight<'refresh', MarketRefreshResult>();
  readonly #categories = new Map<string, MarketCategory[]>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async refreshConnectorMarketCatalog({ publicBrowse = false } = {}): Promise<MarketRefreshResult> {
    if (publicBrowse && this.#deps.usesBizPublicConnectorCatalog()) {
      // The hub is read anew for every list; only its categories are remembered.
      this.invalidateConnectorCategoryCatalog();
      return { catalog: { updated: false }, metadata: { updated: false } };
    }
    return this.#connectorMarketRefresh.run('refresh', () => this.#performConnectorMarketRefresh());
  }

  /** Reads the whole market into the registry. Throws if the registry is reset meanwhile. */
  async refreshPublicConnectorMarketRegistry(registryGeneration: number): Promise<void> {
    const { access, lists, connectorMarketService, appModeId, marketSource } = this.#deps;
    if (!access.mayDiscover('market')) return;
    await lists.listAllPublicConnectorMarketPages({ sortBy: 'comprehensive' }, [], appModeId(), {
      prefersApi: marketSource.resolve().prefersApi,
      assertCurrent: () =>
        connectorMarketService.assertConnectorMarketRefreshCurrent(registryGeneration),
    });
  }

  async listConnectorCategories(): Promise<MarketCategory[]> {
    const { usesBizPublicConnectorCatalog, access, captureContext, hub } = this.#deps;
    if (!usesBizPublicConnectorCatalog() || !access.mayDiscover('market')) return [];
    const context = captureContext();
    const known = this.#categories.get(context.cacheKey);
    if (known) return known;
    const categories = await hub.readCategories(context);
    this.#categories.set(context.cacheKey, categories);
    return categories;
  }

  invalidateConnectorCategoryCatalog(): void {
    this.#categories.clear();
  }

  async #performConnectorMarketRefresh(): Promise<MarketRefreshResult> {
    this.invalidateConnectorCategoryCatalog();
    const result = await this.#deps.catalog.refresh('manual');
    const { connectorMarketService } = this.#deps;
    await this.refreshPublicConnectorMarketRegistry(connectorMarketService.getRegistryGeneration());
    return result;
  }
}
