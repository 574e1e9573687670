import { assertLocalIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import { canUseConnector, type ConnectorAccessPolicySnapshot } from '../access/access-policy.ts';
import type { ConnectorDocument } from '../connectors/connector-document.ts';
import { ConnectorError } from '../connectors/connector-error.ts';
import type { IdentityConnectorConfigStore } from '../connectors/connector-store.ts';
import { lacksMarketParameters } from '../markets/definitions/installed-parameters.ts';

interface Deps {
  store: Pick<IdentityConnectorConfigStore, 'execution'>;
  accessPolicy: () => ConnectorAccessPolicySnapshot;
}

/** Returns whether the connector may run, as a server or as a command-line tool. */
export function isIdentityConnectorExecutionAllowed(
  policy: ConnectorAccessPolicySnapshot,
  record: ConnectorRecord,
): boolean {
  const { enabled, config } = record;
  // A marked connector is replaced by that of a plugin until the plugin gives it back.
  if (!enabled || config._managedByPlugin !== undefined) return false;
  return !needsSetup(record) && isPermitted(policy, record);
}

/** Returns whether the rules of the organisation admit the connector, whatever its state is. */
export function isPermitted(
  policy: ConnectorAccessPolicySnapshot,
  record: ConnectorRecord,
): boolean {
  return canUseConnector(policy, { ...record, source: accessSourceOf(record) });
}

/** In-process connectors are judged as what they are, whoever added them. */
function accessSourceOf({ name, source, sourceRef }: ConnectorRecord): string {
  if (!sourceRef?.startsWith('provider:')) return source;
  return name === 'builtin_google' ? 'google' : 'builtin_connector';
}

export function needsSetup({ claimState, config }: ConnectorRecord): boolean {
  return (
    claimState !== undefined || config.type === 'guided-setup' || lacksMarketParameters(config)
  );
}

/** Returns the connectors whose servers the identity may use now. */
export function listAllowedRecords(
  catalog: ConnectorDocument,
  policy: ConnectorAccessPolicySnapshot,
): ConnectorRecord[] {
  return catalog.connectors.filter(
    (record) =>
      record.configBucket === undefined && isIdentityConnectorExecutionAllowed(policy, record),
  );
}

/** Returns the connector's current record. Throws unless it may run and still has the expected revision. */
export function assertIdentityConnectorExecution(
  scope: LocalIdentityScope,
  connectorId: string,
  revision: number | undefined,
  { store, accessPolicy }: Deps,
): ConnectorRecord {
  assertLocalIdentityScope(scope);
  const record = store.execution(scope, connectorId);
  const isExpected = revision === undefined || record?.configRevision === revision;
  if (!record?.enabled || !isExpected) {
    throw new ConnectorError('IDENTITY_CONNECTOR_REVISION_STALE');
  }
  const isAllowed = runWithChatIdentityScope(scope, () =>
    isIdentityConnectorExecutionAllowed(accessPolicy(), record),
  );
  if (!isAllowed) throw new ConnectorError('IDENTITY_CONNECTOR_ACCESS_DENIED');
  return record;
}
