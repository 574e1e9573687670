import { CodedError } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import {
  findConfiguredServer,
  flattenMcpConfigGroups,
  validateCustomServers,
} from '#shared/mcp/connector-bridge/configured-servers.ts';
import {
  type BridgeServerForm,
  toCustomMcpConfig,
} from '#shared/mcp/connector-bridge/custom-config.ts';
import { resolveConnectorOpenIntent } from '#shared/mcp/connector-bridge/open-intent.ts';
import { decideCustomServerSave } from '#shared/mcp/connector-bridge/save-decision.ts';
import { serverConfigEditSchema } from '#shared/mcp/server-config.ts';
import type { BridgeHost } from '../bridge-host.ts';
import { type BridgeHandlers, readText, requireText } from '../protocol.ts';

export interface ConnectorMethodOptions {
  /** Runs after a page has changed the connectors. */
  afterChange: () => unknown;
  send: (event: string, payload: unknown) => void;
  logsOpen: boolean;
}

interface SaveResult {
  results: { serverName: string; success: boolean; error?: string }[];
}

/** The methods with which a page adds, changes and signs in to connectors. */
export function createConnectorMethods(
  host: BridgeHost,
  { afterChange, send, logsOpen }: ConnectorMethodOptions,
): BridgeHandlers {
  const { mcp } = host.rpc;
  return {
    'connector.save': async (params) => {
      const overwriteExisting = params.overwriteExisting === true;
      const result = await saveBridgeConnectors(host, params.servers, { overwriteExisting });
      await afterChange();
      return result;
    },

    'connector.update': async (params) => {
      const serverName = requireText(params, 'serverName');
      if (!isRecord(params.config)) throw new Error('INVALID_PARAMS');
      const servers = { [serverName]: params.config };
      const { valid, errors } = validateCustomServers({ servers });
      if (!valid) throw refuse(errors[0]?.error ?? 'INVALID_CONFIG');
      const configured = flattenMcpConfigGroups(await mcp.getAllMcpConfig.query());
      if (!Object.hasOwn(configured, serverName)) throw new Error('CONNECTOR_NOT_FOUND');
      const { results } = await saveBridgeConnectors(host, servers, { overwriteExisting: true });
      if (!results[0]?.success) throw refuse(results[0]?.error ?? 'INTERNAL_ERROR');
      await afterChange();
      return { success: true };
    },

    'connector.open': async (params) => {
      if (logsOpen) {
        const { connectorId, serverName } = params;
        host.log.info('iframe requested connector.open', { connectorId, serverName });
      }
      const resolved = resolveConnectorOpenIntent(params);
      if (!resolved.ok) throw new Error(resolved.error);
      const { intent } = resolved;
      const isKnown =
        'connectorDetailId' in intent
          ? (await mcp.listBuiltinConnectors.query()).some(
              ({ serverName }) => serverName === intent.connectorDetailId,
            )
          : Object.hasOwn(
              flattenMcpConfigGroups(await mcp.getAllMcpConfig.query()),
              intent.mcpServerName,
            );
      if (!isKnown) throw new Error('CONNECTOR_NOT_FOUND');
      host.openConnector(intent);
      return { success: true };
    },

    'connector.auth': async (params) => {
      const serverName = requireText(params, 'serverName');
      const action = readText(params, 'action');
      if (action !== 'start' && action !== 'clear') throw new Error('INVALID_PARAMS');
      const trigger = readText(params, 'trigger');
      const { success } =
        action === 'start'
          ? await mcp.startMcpAdaptorAuth.mutate({ serverName, ...(trigger && { trigger }) })
          : await mcp.clearMcpAuthToken.mutate({ serverName });
      await afterChange();
      return { success };
    },

    'connector.resolveConflict': async (params) => {
      const conflictPluginFolder = requireText(params, 'conflictPluginFolder');
      const conflictConnectorId = requireText(params, 'conflictConnectorId');
      const resolution = readText(params, 'resolution');
      if (resolution !== 'mcp' && resolution !== 'plugin') throw new Error('INVALID_PARAMS');
      const result: { success?: boolean } | undefined = await mcp.resolveMcpEnableConflict.mutate({
        conflictPluginFolder,
        conflictConnectorId,
        resolution,
      });
      await afterChange();
      return { success: result?.success ?? true };
    },

    'connector.setToolEnabled': async (params) => {
      const serverName = requireText(params, 'serverName');
      const toolName = requireText(params, 'toolName');
      const { enabled } = params;
      if (typeof enabled !== 'boolean') throw new Error('INVALID_PARAMS');
      const result = await mcp.setConnectorToolEnabled.mutate({ serverName, toolName, enabled });
      const { disabledTools } = result;
      send('connector.toolsChanged', { serverName, disabledTools });
      return { ...result, serverName, toolName };
    },
  };
}

function refuse(message: string): CodedError {
  return new CodedError('INVALID_PARAMS', { message });
}

/** Lets the page of the public market install what that market lists. */
export function createMarketInstallMethod(
  { rpc: { mcp } }: BridgeHost,
  afterChange: () => unknown,
): BridgeHandlers {
  return {
    'connector.market.install': async (params) => {
      const serverId = requireText(params, 'serverId');
      const marketSource = readText(params, 'marketSource') ?? 'market';
      if (marketSource !== 'market' && marketSource !== 'enterprise') {
        throw new Error('INVALID_PARAMS');
      }
      const { success, alreadyInstalled } = await mcp.installMarketMcpServer.mutate({
        serverId,
        marketSource,
      });
      await afterChange();
      return { success, alreadyInstalled, installedServers: success ? [serverId] : [] };
    },
  };
}

/** Saves the connectors that a page describes, one after the other. The user must agree to each local program. */
export async function saveBridgeConnectors(
  host: BridgeHost,
  servers: unknown,
  options: { overwriteExisting: boolean },
): Promise<SaveResult> {
  const { mcp } = host.rpc;
  const { valid, errors } = validateCustomServers({ servers });
  if (!valid) return { results: errors.map((problem) => ({ ...problem, success: false })) };
  const configured = flattenMcpConfigGroups(await mcp.getAllMcpConfig.query());
  const results: SaveResult['results'] = [];
  for (const [serverName, form] of Object.entries(servers as Record<string, BridgeServerForm>)) {
    const existing = findConfiguredServer(configured, serverName);
    const decision = decideCustomServerSave(form, existing, options);
    const error =
      decision.action === 'reject' ? decision.error : await saveConnector(host, serverName, form);
    results.push(error ? { serverName, success: false, error } : { serverName, success: true });
  }
  return { results };
}

/** Returns why the connector was not saved, if it was not. */
async function saveConnector(
  host: BridgeHost,
  serverName: string,
  form: BridgeServerForm,
): Promise<string | undefined> {
  try {
    const newConfig = serverConfigEditSchema.parse(toCustomMcpConfig(form));
    if (newConfig.command !== undefined) {
      // The stored arguments and variables are hidden from pages, so any of them may differ from the page's.
      const variables = Object.entries(newConfig.env ?? {}).map(
        ([name, value]) => `${name}=${value}`,
      );
      const words = [...variables, newConfig.command, ...(newConfig.args ?? [])];
      if (!(await host.confirmProgram({ serverName, words }))) return 'REJECTED_BY_USER';
    }
    await host.rpc.mcp.updateCustomMcpServer.mutate({ serverName, newConfig });
    return undefined;
  } catch (error) {
    return error instanceof Error ? error.message : 'INTERNAL_ERROR';
  }
}
