import { isRecord } from '#shared/json.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';

export type CliExecutionMode = 'managed_mcp_proxy' | 'managed_http_proxy';

const httpAdapterHandler = 'http_provider_token_v1';

/**
 * Returns how a connector is executed: as an MCP server, or as a command-line tool whose HTTP requests are proxied.
 * Returns null if its fields contradict each other, because such a connector must not run at all.
 */
export function getCliExecutionMode(entry: object): CliExecutionMode | null {
  const {
    cli,
    gatewayProtocol: protocol,
    gatewayAdapterHandler: handler,
    gatewayHttpConfig: httpConfig,
  }: Record<string, unknown> = { ...entry };
  const contract = readExecutionContract(cli);
  const { executionMode, execution_mode: legacyMode } = contract;
  if (executionMode !== undefined && legacyMode !== undefined && executionMode !== legacyMode) {
    return null;
  }
  const mode = executionMode ?? legacyMode;
  if (protocol !== undefined && protocol !== 'mcp' && protocol !== 'http') return null;
  if (mode === 'managed_http_proxy') {
    const isHttp =
      protocol === 'http' || (protocol === undefined && handler === httpAdapterHandler);
    return isHttp ? mode : null;
  }
  if (mode !== undefined && mode !== 'managed_mcp_proxy') return null;
  const looksLikeHttp =
    protocol === 'http' || httpConfig !== undefined || handler === httpAdapterHandler;
  return looksLikeHttp ? null : 'managed_mcp_proxy';
}

/** Returns whether the connector is a command-line tool without a server, so that it needs no sign-in. */
export function isLocalTool(entry: StoredServerConfig): boolean {
  const hasServer = entry.url !== undefined || entry.gatewayUpstreamUrl !== undefined;
  return !hasServer && getCliExecutionMode(entry) === 'managed_http_proxy';
}

/** Returns the contract in either spelling, or an empty one. */
function readExecutionContract(cli: unknown): Record<string, unknown> {
  if (!isRecord(cli)) return {};
  const contracts = [cli.executionContract, cli.execution_contract];
  return contracts.find((contract) => isRecord(contract)) ?? {};
}
