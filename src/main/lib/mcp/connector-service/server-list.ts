import type { Tool } from '@modelcontextprotocol/client';
import type {
  ConnectorFailure,
  ConnectorRecord,
  ConnectorState,
  ConnectorStatus,
  ConnectorToolState,
} from '#shared/mcp/connector.ts';
import type { McpServerState } from '#shared/mcp/status-snapshot.ts';
import type { ConnectorAccessPolicySnapshot } from '../access/access-policy.ts';
import type { ConnectorDocument } from '../connectors/connector-document.ts';
import { getMarketServerParameters } from '../markets/definitions/installed-parameters.ts';
import { isIdentityConnectorExecutionAllowed, needsSetup } from '../servers/connector-execution.ts';
import { isSignedOut, type StatusClient } from './connector-status.ts';
import { areSwitchesLost, listToolNames } from './disabled-tools.ts';
import { getRecordProvenance } from './provenance.ts';
import { toShownConfig } from './shown-config.ts';

interface Facts {
  document: ConnectorDocument;
  clients: readonly StatusClient[];
  policy: ConnectorAccessPolicySnapshot;
  /** Returns the short state of a connector that runs, as a server or as a command-line tool. */
  getState: (record: ConnectorRecord, client?: StatusClient) => McpServerState | undefined;
}

/** Returns the identity's connectors as the settings show them. */
export function listServers({ document, clients, policy, getState }: Facts): ConnectorState[] {
  return document.connectors.map((record) => {
    const { connectorId, config } = record;
    const client = clients.find((known) => known.identityBinding?.connectorId === connectorId);
    const isAllowed = isIdentityConnectorExecutionAllowed(policy, record);
    const disabledTools = areSwitchesLost(document)
      ? listToolNames(client)
      : (document.preferences.connectorDisabledTools[connectorId] ?? []);
    const { configurable, removalPath } = getRecordProvenance(record);
    const state = record.enabled ? getState(record, client) : undefined;
    return {
      connectorId,
      name: record.name,
      displayName: record.displayName,
      status: getShownStatus(record, state, isAllowed),
      failure: describeFailure(client, state),
      tools: (client?.tools ?? [])
        .filter(({ name }) => state?.tools.includes(name))
        .map((tool) => toToolState(tool, disabledTools)),
      config: toShownConfig(config),
      source: record.source,
      enabled: record.enabled,
      description: config._displayDescription,
      displayNameZh: config._displayName_zh,
      descriptionZh: config._displayDescription_zh,
      iconUrl: config._iconUrl,
      canAuthenticate: canAuthenticate(record, client),
      hasAuthToken: client?.hasAuthToken ?? false,
      authLoopBlocked: client?.authLoopBlocked,
      hasParameters: getMarketServerParameters(config).length > 0,
      configurable,
      removalPath,
      lastUpdated: client?.lastUpdated ?? 0,
    };
  });
}

function getShownStatus(
  record: ConnectorRecord,
  state: McpServerState | undefined,
  isAllowed: boolean,
): ConnectorStatus {
  if (needsSetup(record)) return 'needs-setup';
  if (!isAllowed) return 'disabled';
  if (!state) return 'pending';
  const status = state.status === 'ready' ? 'connected' : state.status;
  return isSignedOut(record.config) && status !== 'discovering' ? 'needs-auth' : status;
}

/** The state explains some failures better than the connection's own error does. */
function describeFailure(
  client: StatusClient | undefined,
  state: McpServerState | undefined,
): ConnectorFailure | undefined {
  const failure = client?.diagnosticFailure;
  if (state?.error === undefined) return failure;
  const occurredAt = new Date(state.lastUpdated).toISOString();
  return { code: 'unknown', occurredAt, ...failure, message: state.error };
}

/** A server that takes no credentials of its own may still ask for a sign-in. */
function canAuthenticate({ config }: ConnectorRecord, client: StatusClient | undefined): boolean {
  const { url, authType, headers = {} } = config;
  if (url === undefined || authType === 'none' || authType === 'bearer') return false;
  if (authType !== undefined || client?.hasAuthToken) return true;
  const hasOwnCredentials = Object.keys(headers).some(
    (name) => name.toLowerCase() === 'authorization',
  );
  return !hasOwnCredentials && client?.status === 'needs-auth';
}

function toToolState(tool: Tool, disabledTools: readonly string[]): ConnectorToolState {
  const { name, description, annotations } = tool;
  const title = tool.title ?? annotations?.title;
  return { name, title, description, enabled: !disabledTools.includes(name) };
}
