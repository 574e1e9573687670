import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { type CapabilityResult, succeed } from '#main/lib/capabilities/capability.ts';
import { readPage, readText } from '#main/lib/capabilities/request-params.ts';
import type { McpService } from '#main/lib/mcp/connector-service/mcp-service.ts';
import type { CustomMcpConfigAccess } from '#main/lib/mcp/connectors/custom-mcp-config.ts';
import type { MarketLists } from '#main/lib/mcp/markets/service/market-lists.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { MarketServer } from '#shared/mcp/market.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import type { McpServerState } from '#shared/mcp/status-snapshot.ts';
import { type NativeSourceItem } from './native-items.ts';

interface Deps {
  service: Pick<McpService, 'status'>;
  customConfig: Pick<CustomMcpConfigAccess, 'readCustomMcpConfigSync'>;
  lists: Pick<MarketLists, 'listPublicConnectorCatalog'>;
  listNativeItems: () => Promise<NativeSourceItem[]>;
  log: CategoryLogger;
}

/** A connector of the market as agents see it. */
interface AgentMarketItem {
  key: string;
  name: string;
  displayId?: string;
  serverName?: string;
  displayName: string;
  type: 'builtin' | 'market';
  category?: string;
  categoryLabel?: string;
  ecosystem?: unknown;
  hiddenInLangs?: string[];
  installed: boolean;
  enabled: boolean;
  status: string;
  agentCanEnable?: boolean;
  error?: string;
}

const pageSize = 20;

/** Lists the connectors that the user can install, and those that come with the application. */
export class AgentMarketListing {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** If the market cannot be read, the result says so and still has the application's own connectors. */
  async queryMarket(params: Record<string, unknown> = {}): Promise<CapabilityResult> {
    const keyword = readText(params.keyword);
    const category = readText(params.category);
    const page = readPage(params.page);
    const native = (await this.#deps.listNativeItems())
      .map(mapNativeMarketItem)
      .filter((item) => matches(item, keyword, category));
    const { items: offered, marketError } = await this.#listServers(keyword, category);
    const items = [...native, ...offered];
    const shown = items.slice((page - 1) * pageSize, page * pageSize);
    const hasMore = items.length > page * pageSize;
    return succeed(`Found ${items.length} connector(s)`, {
      items: shown,
      total: items.length,
      page,
      pageSize,
      hasMore,
      ...(marketError !== undefined && { marketError }),
    });
  }

  async #listServers(
    keyword: string | undefined,
    category: string | undefined,
  ): Promise<{ items: AgentMarketItem[]; marketError?: string }> {
    const { lists, customConfig, service, log } = this.#deps;
    try {
      const { servers } = await lists.listPublicConnectorCatalog({ keyword, category });
      const { mcpServers, cliConnectors } = customConfig.readCustomMcpConfigSync();
      const scope = requireChatIdentityScope();
      const items = servers.map((server) =>
        mapMcpMarketItem(server, service.status.getCachedStatus(scope, server.id), {
          ...mcpServers,
          ...cliConnectors,
        }),
      );
      return { items };
    } catch (error) {
      const marketError = errorMessage(error);
      log.warn('Failed to list the connector market for an agent', { error: marketError });
      return { items: [], marketError };
    }
  }
}

export function mapNativeMarketItem(item: NativeSourceItem): AgentMarketItem {
  const { key, id, displayName, type, category, installed, enabled, status, error } = item;
  return {
    key,
    name: id,
    displayId: id,
    displayName,
    type,
    category,
    installed,
    enabled,
    status,
    agentCanEnable: item.agentCanEnable,
    ...(error !== undefined && { error }),
  };
}

/** `liveStatus` also covers connectors that run as command-line tools. */
export function mapMcpMarketItem(
  definition: MarketServer,
  liveStatus: Pick<McpServerState, 'error' | 'status'> | undefined,
  customConfig: Readonly<Record<string, StoredServerConfig>>,
): AgentMarketItem {
  const { id, name, category, categoryLabel, ecosystem, hiddenInLangs } = definition;
  const entry = Object.hasOwn(customConfig, id) ? customConfig[id] : undefined;
  const installed = entry?._source === 'market';
  const enabled = installed ? entry.enabled !== false : definition.defaultEnabled;
  return {
    key: `nuvikwork.settings.connector.market.${id}`,
    name: id,
    displayId: id.trim().toLowerCase(),
    serverName: id,
    displayName: name,
    type: 'market',
    category,
    categoryLabel,
    ecosystem,
    hiddenInLangs,
    installed,
    enabled,
    status: enabled ? (liveStatus?.status ?? 'pending') : 'disabled',
    ...(enabled && liveStatus?.error !== undefined && { error: liveStatus.error }),
  };
}

function matches(
  { name, displayName, category: own }: AgentMarketItem,
  keyword = '',
  category = own,
): boolean {
  const text = `${name} ${displayName}`.toLowerCase();
  return own === category && text.includes(keyword.toLowerCase());
}
