import {
  type McpServerConfig,
  mcpServerConfigSchema,
  type StoredServerConfig,
} from '#shared/mcp/server-config.ts';
import { convertForeignEntry } from './config-text.ts';
import { ConnectorServiceError } from './service-error.ts';

/** Returns the configuration that a link proposes. Fields that a user cannot set are dropped. */
export function parseMcpDeeplinkConfig(entry: unknown): McpServerConfig {
  const { data, error } = mcpServerConfigSchema.safeParse(convertForeignEntry(entry));
  if (data) return data;
  throw new ConnectorServiceError('MCP_CONFIG_TEXT_INVALID', error.issues[0]?.message, error);
}

/** Throws if the link would change where the connector points or how it signs in. */
export function assertMcpDeeplinkReplacement(
  stored: StoredServerConfig,
  incoming: McpServerConfig,
): void {
  const before = mcpServerConfigSchema.parse(stored);
  if (canonicalServer(before) === canonicalServer(incoming)) return;
  throw new ConnectorServiceError('MCP_DEEPLINK_AUTH_CONFLICT');
}

function canonicalServer(config: McpServerConfig): string {
  if (config.url === undefined) {
    // A program is what it runs: another command or argument could do anything with the stored secrets.
    return JSON.stringify(['stdio', config.command, config.args ?? []]);
  }
  const { url, type, authType, oauthBaseUrl, scope, useLocalCallback, headers = {} } = config;
  const sortedHeaders = Object.entries(headers)
    .map(([name, value]) => [name.toLowerCase(), value] as const)
    .toSorted(([a], [b]) => (a < b ? -1 : 1));
  return JSON.stringify([
    new URL(url).href,
    type ?? 'http',
    authType ?? 'none',
    oauthBaseUrl ? new URL(oauthBaseUrl).href : null,
    scope ?? null,
    useLocalCallback ?? false,
    sortedHeaders,
  ]);
}
