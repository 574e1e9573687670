import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import type { McpServerConfig } from '#shared/mcp/server-config.ts';
import { ConnectorError } from './connector-error.ts';

/** What the product's profile keeps from its people. */
export interface ConnectorPolicy {
  blockedConnectorSources: () => readonly string[];
  blockedConnectorIds: () => readonly string[];
}

export function isConnectorAllowed(
  policy: ConnectorPolicy,
  { source, name }: Pick<ConnectorRecord, 'source' | 'name'>,
): boolean {
  return (
    !policy.blockedConnectorSources().includes(source) &&
    !policy.blockedConnectorIds().includes(name)
  );
}

/** Whether the connector may connect and be called. */
export function isIdentityConnectorExecutionAllowed(
  policy: ConnectorPolicy,
  record: ConnectorRecord,
): boolean {
  return record.enabled && record.claimState === undefined && isConnectorAllowed(policy, record);
}

/** The configuration to connect with. So far only what stands in it can be shown to a server. */
export function prepareIdentityConnectorAuth({ config }: ConnectorRecord): McpServerConfig {
  const authType = config.url === undefined ? 'none' : (config.authType ?? 'none');
  if (authType === 'none' || authType === 'bearer') return config;
  throw new ConnectorError('IDENTITY_CONNECTOR_AUTH_NOT_ADAPTED');
}
