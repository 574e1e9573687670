import type { MarketPage, MarketQuery, MarketServer } from '#shared/mcp/market.ts';
import type { ConnectorCard, ConnectorPage } from '#shared/skill-hub/connector-records.ts';
import { isNetworkUnavailable } from '#main/lib/extensions/skill-hub/network-errors.ts';
import { toSummary } from '../../gateway-providers/hosted/install-config.ts';
import type { ConnectorHubClient, MarketContext } from '../hub/connector-hub-client.ts';
import { MarketError } from '../definitions/market-error.ts';

export interface MarketPageRequest extends MarketQuery {
  page: number;
  pageSize: number;
}

interface Deps {
  hub: Pick<ConnectorHubClient, 'readPage'>;
  /** Reads the whole static catalogue. */
  readCatalog: () => Promise<MarketServer[]>;
  /** Returns the guard under which one page of the hub is read. */
  captureContext: (appModeId: string) => MarketContext;
}

type Source = 'market' | 'enterprise';

const fallbackPageSize = 500;

/** Remembers the connectors that the markets have listed. */
export class ConnectorMarketService {
  readonly #deps: Deps;
  readonly #public = new Map<string, Map<string, MarketServer>>();
  readonly #enterprise = new Map<string, Map<string, MarketServer>>();
  #generation = 0;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Identifies the registry's content. Work that was bound to an earlier generation must stop. */
  getRegistryGeneration(): number {
    return this.#generation;
  }

  assertConnectorMarketRefreshCurrent(generation: number): void {
    if (generation !== this.#generation) throw new MarketError('MCP_MARKET_REGISTRY_CHANGED');
  }

  /** Forgets everything, because the account or the market has changed. */
  reset(): void {
    this.#generation += 1;
    this.#public.clear();
    this.#enterprise.clear();
  }

  getLoadedServer(id: string, source: Source, organizationId = ''): MarketServer | undefined {
    if (source === 'enterprise') return this.#enterprise.get(organizationId)?.get(id);
    for (const servers of this.#public.values()) {
      const server = servers.get(id);
      if (server) return server;
    }
    return undefined;
  }

  /** Returns the connectors of an organisation, or those of the public market without one. */
  getLoadedServers(organizationId: string | undefined, appModeId: string): MarketServer[] {
    const servers = organizationId
      ? this.#enterprise.get(organizationId)
      : this.#public.get(appModeId);
    return Array.from(servers?.values() ?? []);
  }

  /** Replaces what is known of an organisation's market, unless it was read before the last reset. */
  replaceEnterpriseLoadedServers(
    organizationId: string,
    servers: readonly MarketServer[],
    generation: number,
  ): void {
    if (generation !== this.#generation) return;
    this.#enterprise.set(organizationId, new Map());
    this.registerEnterpriseLoadedServers(organizationId, servers, generation);
  }

  registerEnterpriseLoadedServers(
    organizationId: string,
    servers: readonly MarketServer[],
    generation: number,
  ): void {
    if (generation === this.#generation) register(this.#enterprise, organizationId, servers);
  }

  /** Reads one page of summaries from the hub, without the connectors that the caller already has. */
  async readPaginated(
    request: MarketPageRequest,
    existingIds: readonly string[],
    appModeId: string,
  ): Promise<MarketPage> {
    const { page } = await this.readCards(request, this.#deps.captureContext(appModeId));
    return withoutIds(page, existingIds);
  }

  /** Reads one page of the hub with connectors of every kind. */
  async readCards(
    request: MarketPageRequest,
    context: MarketContext,
  ): Promise<{ page: MarketPage; cards: ConnectorCard[] }> {
    const generation = this.#generation;
    const answer = await this.#deps.hub.readPage(request, context);
    const page = toMarketPage(answer, request);
    if (generation === this.#generation) register(this.#public, context.code, page.servers);
    return { page, cards: answer.items };
  }

  /** Reads one page from the preferred source, or from the other one if that cannot be reached. */
  async listPaginated(
    request: MarketPageRequest,
    existingIds: readonly string[],
    appModeId: string,
    prefersApi: boolean,
  ): Promise<MarketPage> {
    const read = (fromApi: boolean, pageSize = request.pageSize): Promise<MarketPage> =>
      fromApi
        ? this.readPaginated({ ...request, pageSize }, existingIds, appModeId)
        : this.#listCatalog({ ...request, pageSize }, existingIds, appModeId);
    try {
      return await read(prefersApi);
    } catch (error) {
      if (request.page !== 1 || !isNetworkUnavailable(error)) throw error;
      // Pages of two sources must not be mixed, so the other one answers with a single page.
      return { ...(await read(!prefersApi, fallbackPageSize)), hasMore: false };
    }
  }

  async #listCatalog(
    { page, pageSize, keyword, category }: MarketPageRequest,
    existingIds: readonly string[],
    appModeId: string,
  ): Promise<MarketPage> {
    const generation = this.#generation;
    const servers = await this.#deps.readCatalog();
    if (generation === this.#generation) register(this.#public, appModeId, servers);
    const matching = servers.filter(
      (server) => matchesKeyword(server, keyword) && (!category || server.category === category),
    );
    const start = (page - 1) * pageSize;
    const result = {
      servers: matching.slice(start, start + pageSize),
      totalSize: matching.length,
      currentPage: page,
      pageSize,
      hasMore: start + pageSize < matching.length,
    };
    return withoutIds(result, existingIds);
  }
}

/** Returns the MCP connectors of a page. The other kinds are listed by the services that run them. */
function toMarketPage(
  { items, pagination }: ConnectorPage,
  { page, pageSize }: MarketPageRequest,
): MarketPage {
  const servers = items
    .filter((card) => card.connector_kind === 'mcp')
    .map((card) => toSummary(card, card.connector_kind));
  return {
    servers,
    totalSize: pagination.total ?? servers.length,
    currentPage: pagination.page ?? page,
    pageSize,
    hasMore: page < pagination.max_page,
  };
}

function register(
  registry: Map<string, Map<string, MarketServer>>,
  key: string,
  servers: readonly MarketServer[],
): void {
  const known = registry.get(key) ?? new Map<string, MarketServer>();
  registry.set(key, known);
  for (const server of servers) known.set(server.id, server);
}

function withoutIds(page: MarketPage, ids: readonly string[]): MarketPage {
  if (ids.length === 0) return page;
  return { ...page, servers: page.servers.filter(({ id }) => !ids.includes(id)) };
}

function matchesKeyword(server: MarketServer, keyword = ''): boolean {
  const text = [server.id, server.name, server.name_zh, server.description, server.description_zh];
  return text.join('\n').toLowerCase().includes(keyword.toLowerCase());
}
