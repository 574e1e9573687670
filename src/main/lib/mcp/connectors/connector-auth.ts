import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import type { McpServerConfig } from '#shared/mcp/server-config.ts';
import { ConnectorError } from './connector-error.ts';

/** The configuration to connect with. So far only what stands in it can be shown to a server. */
export function prepareIdentityConnectorAuth({ config }: ConnectorRecord): McpServerConfig {
  const authType = config.url === undefined ? 'none' : (config.authType ?? 'none');
  if (authType === 'none' || authType === 'bearer') return config;
  throw new ConnectorError('IDENTITY_CONNECTOR_AUTH_NOT_ADAPTED');
}
