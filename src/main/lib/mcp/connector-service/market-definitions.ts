import type { MarketServer } from '#shared/mcp/market.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import { getCliExecutionMode } from './cli/execution-mode.ts';
import { getInstalledApiMarketDefinition } from './cli/installed-market.ts';
import type {
  BuiltinServerDefinition,
  ConnectorServiceExtensions,
  MarketSource,
} from './extensions.ts';

interface Lookup {
  extensions: () => Partial<Pick<ConnectorServiceExtensions, 'market' | 'builtinServers'>>;
  getCurrentOrgId: () => string | undefined;
}

/** Returns the definition that an installed connector has in its market now. */
export function getMcpMarketDefinitionById(
  serverId: string,
  source: MarketSource,
  installationSource: unknown,
  entry: StoredServerConfig | undefined,
  { extensions, getCurrentOrgId }: Lookup,
): MarketServer | BuiltinServerDefinition | undefined {
  const installed = getInstalledApiMarketDefinition(serverId, entry);
  if (installed) return installed;
  const { market, builtinServers } = extensions();
  if (source === 'enterprise') {
    const loaded = market?.getLoadedServer(serverId, source, getCurrentOrgId());
    if (loaded) return loaded.catalogSummary ? undefined : loaded;
    if (installationSource === 'market') return undefined;
  }
  return (
    market?.getMarketMcpServerByIdSync(serverId) ??
    market?.getLoadedServer(serverId, source) ??
    builtinServers?.getBuiltinServerById(serverId)
  );
}

/**
 * Returns whether the market now runs the connector in another way than it was installed for. It has to be
 * installed again then.
 */
export function hasMarketExecutionModeMismatch(
  name: string,
  entry: StoredServerConfig,
  lookup: Lookup,
): boolean {
  const { _builtinId: builtinId, _source: source } = entry;
  if (builtinId === undefined || (source !== 'market' && source !== 'enterprise')) return false;
  const { market } = lookup.extensions();
  if (market?.hasPublishedExecutionModeMismatch(builtinId, entry, source)) return true;
  const mode = getCliExecutionMode(entry);
  if (mode === null) return true;
  const definition =
    mode === 'managed_http_proxy'
      ? market?.getLoadedServer(builtinId, source, lookup.getCurrentOrgId())
      : getMcpMarketDefinitionById(
          name,
          source,
          source === 'enterprise' ? entry._enterpriseSource : undefined,
          entry,
          lookup,
        );
  // A summary has no configuration to compare with.
  if (!definition || ('catalogSummary' in definition && definition.catalogSummary)) return false;
  return getCliExecutionMode(definition.defaultConfig) !== mode;
}
