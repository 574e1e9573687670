import { isDeepStrictEqual } from 'node:util';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import { isExactHttpsOrigin } from '#shared/profile/urls.ts';
import { acgProfileId, kibuyOpenPlatformAdapter } from '../definitions/profiles.ts';

export const KIBUY_MCP_SERVER_NAME = 'kibuy-open-platform';
export const KIBUY_CLI_COMMAND = 'kibuy';

/** The fields of a managed command that tell whom it calls. */
interface CommandContract {
  serverName: string;
  executionMode: string;
  command: string;
  sourceIdentity: string;
  allowedTargetOrigins: readonly string[];
  allowedTargetPathPrefixes: readonly string[];
}

const connectorPath = `/connectors/${KIBUY_MCP_SERVER_NAME}/mcp`;
const cliPathPrefix = '/open/api/v1/mcp/endpoint';

/** Returns whether the entry is the merchant connector behind the product's gateway. */
export function isKibuyMcpConnector(serverName: string, entry: StoredServerConfig): boolean {
  const { gatewayProfile, gatewayAdapterHandler, gatewayProtocol = 'mcp', url = '' } = entry;
  const isGateway =
    serverName === KIBUY_MCP_SERVER_NAME &&
    gatewayProfile === acgProfileId &&
    gatewayAdapterHandler === kibuyOpenPlatformAdapter &&
    gatewayProtocol === 'mcp' &&
    entry.gatewayHttpConfig === undefined;
  if (!isGateway || !URL.canParse(url) || /[?#]/.test(url)) return false;
  const { protocol, username, password, pathname } = new URL(url);
  return protocol === 'https:' && !username && !password && pathname === connectorPath;
}

/** Returns whether a managed command is the one that calls the merchant platform's MCP endpoint. */
export function isKibuyCliContract(contract: CommandContract): boolean {
  const { allowedTargetOrigins: origins, allowedTargetPathPrefixes: prefixes } = contract;
  return (
    contract.serverName === KIBUY_MCP_SERVER_NAME &&
    contract.executionMode === 'managed_mcp_proxy' &&
    contract.command === KIBUY_CLI_COMMAND &&
    contract.sourceIdentity === KIBUY_CLI_COMMAND &&
    origins.length === 1 &&
    isExactHttpsOrigin(origins[0]!) &&
    isDeepStrictEqual(prefixes, [cliPathPrefix])
  );
}

/** Its command only repeats the connector's own tools, so both may be offered. */
export const kibuyRules = { isKibuyMcpConnector, isKibuyMcpProjection: isKibuyCliContract };
