import { isRecord } from '#shared/json.ts';
import { computerUseConnectorName } from '#shared/mcp/computer-use.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import {
  type McpServerConfig,
  mcpServerConfigSchema,
  type StoredServerConfig,
} from '#shared/mcp/server-config.ts';
import { builtinServerName } from '#shared/mcp/tool-names.ts';
import { isPlainName } from '#shared/package-names.ts';
import { ConnectorError } from '../connectors/connector-error.ts';
import { assertIdentityCustomConfig } from '../connectors/custom-config.ts';
import { getCliExecutionMode } from './cli/execution-mode.ts';
import { ConnectorServiceError } from './service-error.ts';

const reservedNames = new Set([builtinServerName, computerUseConnectorName]);
/** A connector of such a name would get the calls that are meant for a plugin, an installed application or a workbench. */
const reservedPrefix = /^(?:plugin:|nkapp\.|workbench\.)/i;
const maxNameLength = 100;

/** Returns whether the name belongs to the application, or has the form in which it names what is installed. */
export function isReservedServerName(name: string): boolean {
  return reservedNames.has(name.toLowerCase()) || reservedPrefix.test(name);
}

/** Says why a user cannot add an entry under its name. */
export type CustomEntryProblem =
  | 'name-reserved'
  | 'name-invalid'
  /** The entry has neither a command nor a URL. */
  | 'address-missing'
  | 'config-invalid';

/** Returns undefined for an entry that a user may add. */
export function findCustomEntryProblem(
  name: string,
  entry: unknown,
): CustomEntryProblem | undefined {
  if (isReservedServerName(name)) return 'name-reserved';
  const isValid = name.trim() === name && name !== '' && name.length <= maxNameLength;
  if (!isValid || !isPlainName(name)) return 'name-invalid';
  if (isRecord(entry) && !entry.command && !entry.url) return 'address-missing';
  return mcpServerConfigSchema.safeParse(entry).success ? undefined : 'config-invalid';
}

/** Returns whether a user may add the entry under that name. */
export function isImportableCustomMcpServerEntry(
  name: string,
  entry: unknown,
): entry is McpServerConfig {
  return findCustomEntryProblem(name, entry) === undefined;
}

export function isUserCustomMcpServerEntry({ source, configBucket }: ConnectorRecord): boolean {
  return source === 'custom' && configBucket === undefined;
}

/** Throws unless a user may add the configuration as a connector of their own. */
export function assertCustomServer(name: string, config: StoredServerConfig): void {
  assertIdentityCustomConfig(config);
  if (!isImportableCustomMcpServerEntry(name, config)) {
    throw new ConnectorError('IDENTITY_CONNECTOR_PROTECTED_FIELD');
  }
  if (getCliExecutionMode(config) === 'managed_mcp_proxy') return;
  const message = 'HTTP CLI connectors must be installed from the connector market';
  throw new ConnectorServiceError('MCP_CLI_MARKET_ONLY', message);
}
