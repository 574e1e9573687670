import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import type { ClientApprovals } from '#main/lib/permissions/hooks/client-approvals.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import {
  type ConnectorAccessPolicySnapshot,
  type ConnectorAction,
  decideConnectorAccess,
  getPooledSourceAccessDescriptor,
} from '../access/access-policy.ts';
import { ConnectorError } from '../connectors/connector-error.ts';
import { approveConnector } from './connector-approval.ts';

export interface AdmissionDeps {
  accessPolicy: () => ConnectorAccessPolicySnapshot;
  clientApprovals: Pick<ClientApprovals, 'approveConnector'>;
}

/** Throws unless the policy allows the action on the connector. */
export function assertConnectorAccess(
  policy: ConnectorAccessPolicySnapshot,
  { source, name, config }: Pick<ConnectorRecord, 'source' | 'name' | 'config'>,
  action: ConnectorAction,
): void {
  const connector = getPooledSourceAccessDescriptor(source, false, name, config);
  if (decideConnectorAccess(policy, connector, action)) return;
  throw new ConnectorError('IDENTITY_CONNECTOR_ACCESS_DENIED');
}

/** Asks the organisation to approve a connector that the user has configured, if its profile demands that. */
export async function approveManualConfig(
  { clientApprovals }: AdmissionDeps,
  scope: LocalIdentityScope,
  name: string,
  config: StoredServerConfig,
): Promise<void> {
  await approveConnector(clientApprovals, { name, config, source: 'manual_config' });
  assertLocalIdentityScope(scope);
}
