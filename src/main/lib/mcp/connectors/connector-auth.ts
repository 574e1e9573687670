import {
  type McpServerConfig,
  mcpServerConfigSchema,
  type StoredServerConfig,
} from '#shared/mcp/server-config.ts';
import { ConnectorError } from './connector-error.ts';

/** Returns the configuration to connect with. Only credentials in the configuration itself are supported. */
export function prepareIdentityConnectorAuth(stored: StoredServerConfig): McpServerConfig {
  const { data: config, error } = mcpServerConfigSchema.safeParse(stored);
  if (error) throw new ConnectorError('IDENTITY_CONNECTOR_INVALID_CONFIG', error);
  const authType = config.url === undefined ? 'none' : (config.authType ?? 'none');
  if (authType === 'none' || authType === 'bearer') return config;
  throw new ConnectorError('IDENTITY_CONNECTOR_AUTH_NOT_ADAPTED');
}
