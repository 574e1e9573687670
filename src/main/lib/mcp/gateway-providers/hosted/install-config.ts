import type { MarketServer } from '#shared/mcp/market.ts';
import {
  type ConnectorCard,
  type ConnectorInstallConfig,
  connectorInstallConfigSchema,
} from '#shared/skill-hub/connector-records.ts';
import { hubDetailPath } from '#shared/skill-hub/paths.ts';
import type { ApiConnector } from '../../markets/definitions/api-connector.ts';
import { MarketError } from '../../markets/definitions/market-error.ts';
import type { HubRequests, MarketContext } from './hub-requests.ts';

/** The names and texts of a connector, which its install configuration lacks. */
export interface ConnectorTexts {
  name?: string;
  nameZh?: string;
  description?: string;
  descriptionZh?: string;
  iconUrl?: string;
}

interface DefinitionDeps {
  hub: HubRequests;
  readPublicConnectorDetail: (id: string, context: MarketContext) => Promise<ConnectorTexts>;
  apiConnectorToMarketMcpServers: (
    connector: ApiConnector,
    source: 'market' | 'enterprise',
  ) => MarketServer[];
}

/** Reads how to install a connector. Throws `MCP_MARKET_RESOURCE_CONFLICT` if the answer is not about it. */
export async function readPublicConnectorInstallConfig(
  resourceId: string,
  context: MarketContext,
  hub: HubRequests,
): Promise<ConnectorInstallConfig> {
  const path = `${hubDetailPath('connector', resourceId)}/install-config`;
  const answer = await hub.requestAt(path, {
    appModeId: context.code,
    assertCurrent: context.assertCurrent,
    recoverUnauthorized: false,
  });
  const { data } = connectorInstallConfigSchema.safeParse(answer);
  if (data?.id !== resourceId) throw conflict();
  return data;
}

/** Returns where the package of a command-line tool is. Throws `MCP_MARKET_RESOURCE_CONFLICT` for another connector. */
export async function readPublicCliPackage(
  resourceId: string,
  context: MarketContext,
  hub: HubRequests,
): Promise<{ address: string; sha256: string }> {
  const { connector_kind, config } = await readPublicConnectorInstallConfig(
    resourceId,
    context,
    hub,
  );
  const { url, sha256 } = config?.cli_package ?? {};
  if (connector_kind !== 'cli' || !url || !sha256) throw conflict();
  return { address: url, sha256 };
}

/** Returns the record from which the markets build their definitions. */
export function toInstallRecord(
  config: ConnectorInstallConfig,
  { name, nameZh, description, descriptionZh, iconUrl }: ConnectorTexts,
): ApiConnector & { status: 'active'; version?: string } {
  const { id, server_key, connector_kind, external_ref, config: content } = config;
  const cliVersion = connector_kind === 'cli' ? content?.cli_package?.version : undefined;
  return {
    ...config,
    extra: config.extra ?? undefined,
    connector_id: (connector_kind !== 'application' && external_ref) || id,
    connector_name: name ?? server_key,
    connector_name_cn: nameZh,
    description,
    description_cn: descriptionZh,
    icon_url: iconUrl,
    status: 'active',
    version: config.version ?? cliVersion ?? undefined,
  };
}

/** Returns the definition from which a connector of the hub is installed as an MCP server. */
export async function readMarketMcpInstallDefinition(
  resourceId: string,
  serverKey: string,
  context: MarketContext,
  { hub, readPublicConnectorDetail, apiConnectorToMarketMcpServers }: DefinitionDeps,
  detail?: Partial<MarketServer>,
): Promise<MarketServer> {
  const source = detail?.marketSource === 'enterprise' ? 'enterprise' : 'market';
  const config = await readPublicConnectorInstallConfig(resourceId, context, hub);
  const kind = source === 'enterprise' ? 'application' : 'mcp';
  if (config.server_key !== serverKey || config.connector_kind !== kind) throw conflict();
  const texts = detail
    ? { ...detail, nameZh: detail.name_zh, descriptionZh: detail.description_zh }
    : await readPublicConnectorDetail(resourceId, context);
  context.assertCurrent();
  const [definition] = apiConnectorToMarketMcpServers(toInstallRecord(config, texts), source);
  const isOther = detail?.marketId !== undefined && detail.marketId !== definition?.marketId;
  if (definition?.id !== serverKey || isOther) throw conflict();
  return definition;
}

/** Returns a market's summary of a hub connector. The full definition is read when it is installed. */
export function toSummary(card: ConnectorCard, publicCatalogKind: string): MarketServer {
  const { id, server_key: serverKey, auth_type: authType } = card;
  return {
    catalogSummary: true,
    publicCatalogKind,
    marketSource: 'market',
    marketDataSource: 'api',
    id: serverKey,
    marketItemId: serverKey,
    marketResourceId: id,
    marketId: card.external_ref || id,
    name: card.display_name || serverKey,
    name_zh: card.display_name_cn ?? undefined,
    description: card.description ?? '',
    description_zh: card.description_cn ?? undefined,
    iconUrl: card.icon_url ?? undefined,
    fallbackIcon: 'DovriMcpLine',
    category: card.category?.code,
    categoryLabel: categoryLabelOf(card),
    providerName: card.provider_name ?? undefined,
    tags: card.tags?.filter((tag) => typeof tag === 'string'),
    installCount: card.install_count ?? undefined,
    defaultEnabled: false,
    defaultConfig: {
      ...(authType && { authType: authType === 'dynamic_token' ? 'dynamic-token' : authType }),
    },
  };
}

export function categoryLabelOf({ category }: Pick<ConnectorCard, 'category'>): string | undefined {
  return category?.display_name_i18n?.en ?? category?.code;
}

export function conflict(): MarketError {
  return new MarketError('MCP_MARKET_RESOURCE_CONFLICT');
}
