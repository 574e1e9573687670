import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import {
  type ConnectorAccessPolicySnapshot,
  createConnectorAccessPolicySnapshot,
  type LegacyAccessMode,
} from './access-policy.ts';

/** What the signed-in user may do with connectors, by their account and by the product's profile. */
export function getConnectorManagementAccessPolicySnapshot(): ConnectorAccessPolicySnapshot {
  const { policy } = AppProfile;
  return createConnectorAccessPolicySnapshot({
    mode: resolveConnectorAccessPolicyMode(),
    blockedSources: policy.blockedConnectorSources(),
    blockedIds: policy.blockedConnectorIds(),
  });
}

function resolveConnectorAccessPolicyMode(): LegacyAccessMode {
  return getAuthManagerV2().isAuthenticated() ? 'unrestricted' : 'restricted';
}
