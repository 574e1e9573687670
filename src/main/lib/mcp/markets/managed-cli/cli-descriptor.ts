import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import type { CliConnectorState } from '../../connector-service/cli/cli-config.ts';
import { getCliExecutionMode } from '../../connector-service/cli/execution-mode.ts';

/** How a connector's command-line tool is offered to engines. */
export interface ManagedCliDescriptor {
  hostServerName: string;
  displayName?: string;
  executionModes: ('mcp' | 'cli')[];
  strategyId: 'managed-cli';
}

/** The state of a command-line tool as the connector screens show it. */
export interface CliStateView {
  serverName: string;
  status: CliConnectorState['status'];
  command: string;
  error?: string;
  platformKey?: string;
  skillCount?: number;
}

const runtimeFields = [
  'cli',
  'url',
  'gatewayProfile',
  'gatewayProtocol',
  'gatewayHttpConfig',
  'gatewayUpstreamUrl',
  'gatewayAdapterHandler',
  'gatewayAuth',
  'gatewayRequireProviderToken',
  'gatewayAllowedMethods',
  'scope',
] as const satisfies readonly (keyof StoredServerConfig)[];

/** Returns undefined if the connector has no command-line tool. */
export function describeManagedCliConnector(
  serverName: string,
  {
    state,
    config,
    displayName = state?.status === 'ready' ? state.manifest?.name : undefined,
  }: { state?: CliConnectorState; config?: StoredServerConfig; displayName?: string },
): ManagedCliDescriptor | undefined {
  if (!state && !config?.cli) return undefined;
  const mode = config?.cli
    ? getCliExecutionMode(config)
    : (state?.config.executionMode ?? 'managed_mcp_proxy');
  return {
    hostServerName: serverName,
    displayName,
    executionModes: mode === 'managed_mcp_proxy' ? ['mcp', 'cli'] : ['cli'],
    strategyId: 'managed-cli',
  };
}

/** `isProjection` says that the tool only repeats the connector's MCP tools, and brings no skills. */
export function toView(
  serverName: string,
  { status, config, manifest, error, platformKey }: CliConnectorState,
  isProjection = false,
): CliStateView {
  const view = { serverName, status, command: config.command };
  if (status === 'failed') return { ...view, error };
  if (status === 'unsupported-platform') return { ...view, platformKey };
  if (status !== 'ready' || !manifest) return view;
  return {
    ...view,
    command: manifest.runtime.logicalCommand,
    skillCount: isProjection ? 0 : manifest.skills.length,
  };
}

/** Returns equal texts for configurations that run the same requests. */
export function httpRuntimeFingerprint(config: StoredServerConfig): string {
  return JSON.stringify(Object.fromEntries(runtimeFields.map((field) => [field, config[field]])));
}
