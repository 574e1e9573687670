import type { PublicConnectorMarketContext } from '#main/lib/extensions/skill-hub/market-context.ts';
import type {
  CliConnectorCard,
  MarketPage,
  MarketQuery,
  MarketServer,
  PublicConnectorCatalog,
} from '#shared/mcp/market.ts';
import type { ConnectorCard } from '#shared/skill-hub/connector-records.ts';
import { MarketError } from '../definitions/market-error.ts';
import type { ConnectorMarketService } from '../registry/connector-market-service.ts';
import type { MarketAccess } from './market-access.ts';

/** The enterprise marketplace, which lists an organisation's own connectors. */
export interface EnterpriseConnectorMarket {
  listConnectorMarketServers(
    query: MarketQuery & { page: number; pageSize: number },
  ): Promise<MarketPage>;
  getConnectorMarketServers(id: string): Promise<MarketServer[]>;
}

export interface MarketListDeps {
  connectorMarketService: ConnectorMarketService;
  access: MarketAccess;
  captureContext: (industryCode?: string) => PublicConnectorMarketContext;
  /** Returns whether the business API serves the public catalogue to this account. */
  usesBizPublicConnectorCatalog: () => boolean;
  /** Says whether the market is read from the business API first. */
  marketSource: { resolve(): { prefersApi: boolean } };
  appModeId: () => string;
  /** Returns the ids that the market must not offer again, because the application has them built in. */
  listExistingIds: () => string[];
  enterpriseMarket: () => EnterpriseConnectorMarket | undefined;
}

export const CONNECTOR_MARKET_PAGE_SIZE = 50;
const enterprisePageSize = 100;
/** Ends the listing of a source that never runs out of pages. */
const maxPages = 200;

interface AllPagesOptions {
  assertCurrent?: () => void;
  prefersApi?: boolean;
  /** Reads only summaries, and requires a resource id of each. */
  isSummary?: boolean;
}

/** Lists the connectors of the public and the organisation's market, as far as the access policy allows. */
export class MarketLists {
  readonly #deps: MarketListDeps;

  constructor(deps: MarketListDeps) {
    this.#deps = deps;
  }

  async listPublicConnectorCatalog(
    query: MarketQuery = {},
    industryCode?: string,
  ): Promise<PublicConnectorCatalog> {
    const { access, captureContext, usesBizPublicConnectorCatalog } = this.#deps;
    if (!usesBizPublicConnectorCatalog()) {
      const page = await this.listServerConnectorMarket(query, industryCode);
      return { ...page, cliCards: [], source: 'legacy' };
    }
    const context = captureContext(industryCode);
    if (!access.mayDiscover('market')) {
      return { ...emptyPage(CONNECTOR_MARKET_PAGE_SIZE), cliCards: [], source: 'biz' };
    }
    const catalog = await this.#readPublicConnectorCatalog(query, context);
    context.assertCurrent();
    const allowed = catalog.servers.filter(({ id, marketResourceId }) =>
      access.mayDiscover('market', id, marketResourceId),
    );
    const cliCards = catalog.cliCards.filter(({ id, serverKey, marketResourceId }) =>
      access.mayDiscover('market', id, serverKey, marketResourceId),
    );
    const servers = access.decorateMcpMarketServers(allowed);
    context.assertCurrent();
    const totalSize = servers.length + cliCards.length;
    return { ...catalog, servers, cliCards, totalSize, source: 'biz' };
  }

  async listServerConnectorMarket(
    query: MarketQuery = {},
    industryCode?: string,
  ): Promise<MarketPage> {
    const { access, marketSource, appModeId, listExistingIds } = this.#deps;
    const mode = industryCode || appModeId();
    const { prefersApi } = marketSource.resolve();
    if (!access.mayDiscover('market')) return emptyPage(CONNECTOR_MARKET_PAGE_SIZE);
    const isSummary = industryCode !== undefined;
    const existingIds = isSummary ? [] : listExistingIds();
    const options = { prefersApi, isSummary };
    const page = await this.listAllPublicConnectorMarketPages(query, existingIds, mode, options);
    const servers = access.selectOffered('market', page.servers);
    return {
      ...page,
      servers: isSummary
        ? servers.map((server) => ({ ...server, catalogSummary: true as const }))
        : servers,
    };
  }

  /** Throws if the source repeats a page, or lists one server as two resources. */
  async listAllPublicConnectorMarketPages(
    query: MarketQuery,
    existingIds: readonly string[],
    appModeId: string,
    { assertCurrent, prefersApi = false, isSummary = false }: AllPagesOptions = {},
  ): Promise<MarketPage> {
    const { connectorMarketService } = this.#deps;
    const merged = new Map<string, MarketServer>();
    for (let page = 1; ; page += 1) {
      assertCurrent?.();
      const request = { ...query, page, pageSize: CONNECTOR_MARKET_PAGE_SIZE };
      const answer = isSummary
        ? await connectorMarketService.readPaginated(request, existingIds, appModeId)
        : await connectorMarketService.listPaginated(request, existingIds, appModeId, prefersApi);
      assertCurrent?.();
      assertPage(answer.currentPage, page);
      for (const server of answer.servers) {
        if (isSummary && !server.marketResourceId) continue;
        const known = merged.get(server.id);
        if (!known) merged.set(server.id, server);
        else if (isSummary && known.marketResourceId !== server.marketResourceId) {
          throw new MarketError('MCP_MARKET_RESOURCE_CONFLICT');
        }
      }
      if (!answer.hasMore) {
        return { ...answer, servers: Array.from(merged.values()), hasMore: false };
      }
    }
  }

  async listEnterpriseConnectorMarket(query: MarketQuery = {}): Promise<MarketPage> {
    const { access, enterpriseMarket } = this.#deps;
    const market = enterpriseMarket();
    if (!market || !access.mayDiscover('enterprise')) return emptyPage(enterprisePageSize);
    const request = { ...query, page: 1, pageSize: enterprisePageSize };
    const page = await market.listConnectorMarketServers(request);
    return { ...page, servers: access.selectOffered('enterprise', page.servers) };
  }

  async getEnterpriseConnectorDetail(id: string): Promise<MarketServer[]> {
    const { access, enterpriseMarket } = this.#deps;
    access.assert('enterprise', 'discover', id);
    const servers = (await enterpriseMarket()?.getConnectorMarketServers(id)) ?? [];
    return access.selectOffered('enterprise', servers);
  }

  /** Returns all pages of the hub as one. */
  async #readPublicConnectorCatalog(
    query: MarketQuery,
    context: PublicConnectorMarketContext,
  ): Promise<Omit<PublicConnectorCatalog, 'source'>> {
    const servers = new Map<string, MarketServer>();
    const cliCards = new Map<string, CliConnectorCard>();
    for (let page = 1; ; page += 1) {
      const request = { ...query, page, pageSize: CONNECTOR_MARKET_PAGE_SIZE };
      const answer = await this.#deps.connectorMarketService.readCards(request, context);
      assertPage(answer.page.currentPage, page);
      for (const server of answer.page.servers) {
        if (!servers.has(server.id)) servers.set(server.id, server);
      }
      for (const card of answer.cards) {
        if (card.connector_kind === 'cli') cliCards.set(card.id, toCliCard(card));
      }
      if (!answer.page.hasMore) {
        return {
          ...emptyPage(CONNECTOR_MARKET_PAGE_SIZE),
          servers: Array.from(servers.values()),
          cliCards: Array.from(cliCards.values()),
        };
      }
    }
  }
}

/** Throws unless the source has answered with the page that was asked for. */
export function assertPage(actual: number, expected: number): void {
  if (actual !== expected) throw new Error('Connector market pagination did not advance');
  if (expected > maxPages) throw new Error(`The connector market has more than ${maxPages} pages`);
}

function emptyPage(pageSize: number): MarketPage {
  return { servers: [], totalSize: 0, currentPage: 1, pageSize, hasMore: false };
}

function toCliCard(card: ConnectorCard): CliConnectorCard {
  return {
    id: card.external_ref || card.id,
    serverKey: card.server_key,
    marketResourceId: card.id,
    name: card.display_name || card.server_key,
    name_zh: card.display_name_cn ?? undefined,
    description: card.description ?? undefined,
    description_zh: card.description_cn ?? undefined,
    iconUrl: card.icon_url ?? undefined,
    category: card.category?.code,
  };
}
