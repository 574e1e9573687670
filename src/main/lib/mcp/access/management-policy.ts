import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { isTorvaneOrganization } from '#main/auth/staff-organization.ts';
import type { LegacyAccessMode } from '#shared/mcp/connector-access.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import {
  type ConnectorAccessPolicySnapshot,
  createConnectorAccessPolicySnapshot,
} from './access-policy.ts';

interface Account {
  isAuthenticated(): boolean;
  /** Returns null until the server has confirmed the identity. */
  getConnectorPolicyIdentitySnapshot(): { organizationId: string | null } | null;
}

/** Returns what the user may do with connectors according to their account and the product profile. */
export function getConnectorManagementAccessPolicySnapshot(
  account: Account = getAuthManagerV2(),
): ConnectorAccessPolicySnapshot {
  const { policy } = AppProfile;
  return createConnectorAccessPolicySnapshot({
    mode: resolveConnectorAccessPolicyMode(account),
    blockedSources: policy.blockedConnectorSources(),
    blockedIds: policy.blockedConnectorIds(),
  });
}

/** An unconfirmed identity is restricted, because it might belong to the staff. */
export function resolveConnectorAccessPolicyMode(account: Account): LegacyAccessMode {
  const identity = account.isAuthenticated() && account.getConnectorPolicyIdentitySnapshot();
  if (!identity) return 'restricted';
  return isTorvaneOrganization(identity.organizationId) ? 'torvane_restricted' : 'unrestricted';
}
