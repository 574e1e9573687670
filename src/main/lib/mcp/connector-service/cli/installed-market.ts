import type { MarketServer } from '#shared/mcp/market.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import type { ConnectorServiceExtensions } from '../extensions.ts';

/** What is needed to find an installed connector in its market. */
export interface MarketLookup {
  market?: Pick<ConnectorServiceExtensions['market'], 'getLoadedServers'>;
  getCurrentOrgId: () => string | undefined;
  appModeId: () => string;
}

/** Returns the definition that a connector from the market's API was installed from. */
export function getInstalledApiMarketDefinition(
  serverName: string,
  entry: StoredServerConfig | undefined,
): MarketServer | undefined {
  const isFromApi =
    entry?._source === 'market' &&
    entry._marketDefinitionSource === 'api' &&
    entry._builtinId === serverName;
  if (!isFromApi) return undefined;
  const { _marketParameterDefinitions: parameters, ...defaultConfig } = structuredClone(entry);
  const { _marketResourceId: marketResourceId } = entry;
  return {
    id: serverName,
    name: entry._displayName ?? serverName,
    name_zh: entry._displayName_zh,
    description: entry._displayDescription ?? '',
    description_zh: entry._displayDescription_zh,
    iconUrl: entry._iconUrl,
    marketSource: 'market',
    marketDataSource: 'api',
    ...(marketResourceId !== undefined && { marketResourceId }),
    marketId: entry._marketId ?? serverName,
    marketItemId: entry._marketItemId ?? serverName,
    defaultConfig,
    defaultEnabled: false,
    parameters: parameters as MarketServer['parameters'],
  };
}

/** Returns the id under which the market's ecosystem counts the use of an installed connector. */
export function installedConnectorEcosystemId(
  serverName: string,
  entry: StoredServerConfig,
  { market, getCurrentOrgId, appModeId }: MarketLookup,
): string | undefined {
  const { _source: source, _builtinId: builtinId, _marketId: marketId } = entry;
  if (source !== 'market' && source !== 'enterprise') return undefined;
  if (builtinId !== serverName && (source === 'market' || builtinId !== undefined)) {
    return undefined;
  }
  const organizationId = source === 'enterprise' ? getCurrentOrgId() : undefined;
  if (source === 'enterprise') {
    const isOwn =
      organizationId !== undefined &&
      entry._enterpriseOrganizationId === organizationId &&
      entry._enterpriseSource === 'market';
    if (!isOwn) return undefined;
  }
  if (entry._marketResourceId !== undefined) return entry._marketResourceId;
  if (marketId === undefined) return undefined;
  return market
    ?.getLoadedServers(organizationId, appModeId())
    .find(
      (server) =>
        server.id === serverName &&
        server.marketSource === source &&
        server.marketId === marketId &&
        server.marketResourceId !== undefined &&
        (source === 'enterprise' || server.marketDataSource === 'api'),
    )?.marketResourceId;
}
