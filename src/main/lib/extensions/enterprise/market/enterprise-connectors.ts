import { CodedError } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { MarketPage, MarketServer } from '#shared/mcp/market.ts';
import type {
  EnterpriseMarketItem,
  EnterpriseMarketList,
} from '#shared/skills/enterprise-market.ts';
import type { MarketplaceApiClient } from './marketplace-api-client.ts';
import { readSize, readText, withoutEmpty } from './records.ts';

/** The part of the connector market that knows the organisation's connectors. It registers itself at start-up. */
export interface ConnectorRegistry {
  getRegistryGeneration(): number;
  replaceEnterpriseLoadedServers(
    organizationId: string,
    servers: readonly MarketServer[],
    generation: number,
  ): void;
  registerEnterpriseLoadedServers(
    organizationId: string,
    servers: readonly MarketServer[],
    generation: number,
  ): void;
  /** Converts a connector record to one definition for each of its servers. */
  toMarketServers(connector: Record<string, unknown>): MarketServer[];
}

export interface ConnectorListOptions {
  page?: number;
  pageSize?: number;
  keyword?: string;
  clients?: readonly string[];
}

interface Deps {
  api: Pick<MarketplaceApiClient, 'get'>;
  organizationId: () => string | undefined;
  /** Returns a function that throws once the identity has changed. */
  captureGuard: () => () => void;
  registry: () => ConnectorRegistry | undefined;
}

const defaultPageSize = 100;
const defaultClient = 'devizovev';
const marketId = 'enterprise-connectors';

/** Lists the organisation's connectors and tells the connector market of them. */
export class EnterpriseConnectors {
  readonly #deps: Deps;
  #connectorRequestGeneration = 0;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /**
   * Lists and registers one page. Throws `IDENTITY_ENTERPRISE_REQUEST_STALE` if a later call has begun, unless the
   * caller accepts a page that was not registered.
   */
  async listConnectorMarketServers(
    options: ConnectorListOptions = {},
    organizationId = this.#deps.organizationId(),
    { allowSupersededConnectorResult = false } = {},
  ): Promise<MarketPage> {
    const assertCurrent = this.#deps.captureGuard();
    const request = (this.#connectorRequestGeneration += 1);
    const registry = this.#deps.registry();
    const generation = registry?.getRegistryGeneration() ?? 0;
    const page = await this.readConnectorMarketServers(options, organizationId);
    assertCurrent();
    if (request !== this.#connectorRequestGeneration) {
      if (allowSupersededConnectorResult) return page;
      throw new CodedError('IDENTITY_ENTERPRISE_REQUEST_STALE');
    }
    if (!organizationId || !registry) return page;
    const isWhole = (options.page ?? 1) === 1 && !readText(options.keyword);
    if (isWhole) registry.replaceEnterpriseLoadedServers(organizationId, page.servers, generation);
    else registry.registerEnterpriseLoadedServers(organizationId, page.servers, generation);
    return page;
  }

  async readConnectorMarketServers(
    { page = 1, pageSize = defaultPageSize, keyword, clients = [] }: ConnectorListOptions = {},
    organizationId = this.#deps.organizationId(),
  ): Promise<MarketPage> {
    const { api, captureGuard, registry } = this.#deps;
    if (!organizationId) {
      return { servers: [], totalSize: 0, currentPage: page, pageSize, hasMore: false };
    }
    const assertCurrent = captureGuard();
    const query = {
      clients: clients.length > 0 ? clients.join(',') : defaultClient,
      keyword: readText(keyword),
      'pagination.current_page': String(page),
      'pagination.page_size': String(pageSize),
      cli_http_version: 'v1',
    };
    const response = await api.get(
      '/api/v1/organizations/current/connectors',
      query,
      assertCurrent,
    );
    assertCurrent();
    const { connectors, pages } = isRecord(response) ? response : {};
    const toServers = (connector: Record<string, unknown>): MarketServer[] =>
      registry()?.toMarketServers(connector) ?? [];
    const servers = Array.isArray(connectors) ? connectors.filter(isRecord).flatMap(toServers) : [];
    const block = isRecord(pages) ? pages : {};
    const currentPage = readSize(block.current_page) ?? page;
    const size = readSize(block.page_size) ?? pageSize;
    const totalSize = readSize(block.total_size) ?? servers.length;
    const hasMore = currentPage * size < totalSize;
    return { servers, totalSize, currentPage, pageSize: size, hasMore };
  }
}

/** Shows a page of connector definitions as a market. Each connector appears once, however many servers it has. */
export function toConnectorMarketsResult(page: MarketPage): EnterpriseMarketList {
  const items = new Map<string, EnterpriseMarketItem>();
  for (const server of page.servers) {
    const id = server.marketId.trim();
    if (id && !items.has(id)) items.set(id, toItem(server, id));
  }
  const market = {
    id: marketId,
    slug: marketId,
    name: '企业连接器',
    nameEn: 'Enterprise connectors',
    contentType: 'connectors' as const,
    items: Array.from(items.values()),
  };
  const { currentPage, pageSize, totalSize } = page;
  const lastPage = pageSize > 0 ? Math.max(1, Math.ceil(totalSize / pageSize)) : 1;
  return {
    contentType: 'connectors',
    markets: items.size > 0 ? [market] : [],
    page: { currentPage, pageSize, totalSize, lastPage },
  };
}

function toItem(server: MarketServer, id: string): EnterpriseMarketItem {
  return {
    id,
    name: server.name,
    displayName: server.name_zh || server.name,
    description: server.description_zh || server.description || '',
    version: '',
    collectionId: marketId,
    contains: {},
    source: 'enterprise',
    ...withoutEmpty({ iconUrl: server.iconUrl, categoryId: server.category }),
  };
}
