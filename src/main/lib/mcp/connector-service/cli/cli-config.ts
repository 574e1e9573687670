import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import type { ConnectorServiceExtensions } from '../extensions.ts';
import { type CliExecutionMode, getCliExecutionMode } from './execution-mode.ts';
import type { CliTargets } from './http-policy.ts';
import { installedConnectorEcosystemId, type MarketLookup } from './installed-market.ts';

/** How one connector's command-line tool is run, and where its calls may go. */
export interface CliServerConfig extends CliTargets {
  serverName: string;
  executionMode: CliExecutionMode;
  command: string;
  /** Names the tool to the proxy that forwards its calls. */
  sourceIdentity: string;
}

/** The fields of a connector from which the configuration of its tool is built. */
export interface CliInstanceInput {
  serverName: string;
  executionMode: CliExecutionMode;
  cli: StoredServerConfig['cli'];
  gatewayType?: string;
  gatewayProtocol?: string;
  gatewayHttpConfig?: unknown;
  gatewayUpstreamUrl?: string;
  gatewayUrl?: string;
  gatewayAdapterHandler?: string;
}

export interface CliConnectorState {
  status: 'pending' | 'ready' | 'failed' | 'unsupported-platform' | (string & {});
  config: CliServerConfig;
  error?: string;
  platformKey?: string;
  /** The directory of the unpacked tool. */
  root?: string;
  manifest?: {
    name: string;
    version?: string;
    runtime: { logicalCommand: string; executable?: string; script?: string };
    skills: readonly unknown[];
  };
}

/** Names the connector in usage reports. */
export interface CliUsageMetadata {
  name: string;
  displayName?: string;
  source?: string;
  marketId?: string;
  marketResourceId?: string;
  builtinId?: string;
  installSource?: string;
}

const usageByConfig = new WeakMap<CliServerConfig, CliUsageMetadata>();

/** Returns the configuration of the connector's command-line tool, or null if it has none. */
export function parseCliServerConfig(
  serverName: string,
  entry: StoredServerConfig,
  {
    managedCli,
    ...lookup
  }: MarketLookup & {
    managedCli?: Pick<ConnectorServiceExtensions['managedCli'], 'buildInstanceConfig'>;
  },
): CliServerConfig | null {
  const executionMode = getCliExecutionMode(entry);
  if (!executionMode) return null;
  const config = managedCli?.buildInstanceConfig({
    serverName,
    executionMode,
    cli: entry.cli,
    gatewayType: entry.gatewayProfile,
    gatewayProtocol: entry.gatewayProtocol,
    gatewayHttpConfig: entry.gatewayHttpConfig,
    gatewayUpstreamUrl: entry.gatewayUpstreamUrl,
    gatewayUrl: entry.url,
    gatewayAdapterHandler: entry.gatewayAdapterHandler,
  });
  if (!config) return null;
  usageByConfig.set(config, {
    name: serverName,
    displayName: entry._displayName,
    source: entry._source,
    marketId: entry._marketId,
    marketResourceId: installedConnectorEcosystemId(serverName, entry, lookup),
    builtinId: entry._builtinId,
    installSource: entry._installSource,
  });
  return config;
}

/** Returns what usage reports say about a configuration from `parseCliServerConfig`. */
export function getCliUsageMetadata(config: CliServerConfig): CliUsageMetadata | undefined {
  return usageByConfig.get(config);
}
