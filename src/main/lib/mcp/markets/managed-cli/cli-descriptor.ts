import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import type { CliConnectorState } from '../../connector-service/cli/cli-config.ts';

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
