import type { MarketServer } from '#shared/mcp/market.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import type { KibuyRules } from '../extensions.ts';
import { hasSameAuthorizationBinding } from './authorization-binding.ts';
import type { CliServerConfig } from './cli-config.ts';

interface Rules {
  kibuy: KibuyRules;
  parseCliConfig: (serverName: string, entry: StoredServerConfig) => CliServerConfig | null;
}

/**
 * Returns the installed merchant connector with the command-line tool that the market publishes now. Returns
 * undefined unless the definition is a newer one of the same connector, which signs in in the same way.
 */
export function mergeKibuyCliInstallation(
  serverName: string,
  installed: StoredServerConfig,
  definition: MarketServer,
  { kibuy, parseCliConfig }: Rules,
): StoredServerConfig | undefined {
  const published: StoredServerConfig = definition.defaultConfig;
  const isSameConnector =
    installed._source === 'market' &&
    installed._builtinId === serverName &&
    installed._marketId !== undefined &&
    definition.id === serverName &&
    definition.marketSource === 'market' &&
    definition.marketDataSource === 'api' &&
    definition.marketId === installed._marketId &&
    (installed._marketItemId === undefined ||
      definition.marketItemId === installed._marketItemId) &&
    kibuy.isKibuyMcpConnector(serverName, installed) &&
    kibuy.isKibuyMcpConnector(serverName, published) &&
    hasSameAuthorizationBinding(installed, published);
  if (!isSameConnector) return undefined;

  const isProjection = (entry: StoredServerConfig): boolean => {
    const config = parseCliConfig(serverName, entry);
    return config !== null && kibuy.isKibuyMcpProjection(config);
  };
  const isAlreadyMerged =
    installed.cli === undefined && installed._marketDefinitionSource === 'api';
  const isUsable = published.cli
    ? isProjection(published)
    : isAlreadyMerged || isProjection(installed);
  if (!isUsable) return undefined;

  const { cli: _cli, ...rest } = installed;
  return {
    ...rest,
    _marketDefinitionSource: 'api',
    ...(published.cli && { cli: structuredClone(published.cli) }),
  };
}
