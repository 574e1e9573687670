import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { isTorvaneOrganization } from '#main/auth/staff-organization.ts';
import { defineGate } from '#main/lib/config/gates/gate.ts';
import { exactlyTrue } from '#main/lib/config/gates/value-rules.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { enterpriseImChannelPolicy } from '#main/lib/remote-config/client-config/adapters/im-channel.ts';
import { getClientConfigService } from '#main/lib/remote-config/client-config/client-config.ts';
import {
  ENTERPRISE_IM_CHANNEL_MODULE_KEY,
  ENTERPRISE_SETTINGS_SOURCE_ID,
} from '#main/lib/remote-config/client-config/module-keys.ts';
import { getConfigService } from '#main/lib/remote-config/service/remote-config.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import { resolveTambloBrand } from '#shared/im-channels/tamblo-brands.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { ImChannelAvailability } from './availability.ts';
import { type EnterprisePolicyState, readEnterprisePolicy } from './enterprise-policy.ts';
import { ServiceImChannelPolicy } from './service-policy.ts';
import { teamsGate } from './teams-gate.ts';

const log = createCategoryLogger('ImChannels');

/** Shows an organisation every platform that the product has, whatever its policies say. */
export const enableAllChannelsGate = defineGate({
  key: 'im-channels.enable-all',
  defaultValue: false,
  rule: exactlyTrue,
});

export const serviceImChannelPolicy = new ServiceImChannelPolicy({ now: Date.now, log });

export const imChannelAvailability = new ImChannelAvailability({
  servicePolicy: serviceImChannelPolicy,
  getEnterprisePolicy,
  areAllChannelsEnabled: enableAllChannelsGate.get,
  getRules: (orgId) => ({
    isEnabled: isPlatformEnabled,
    unhiddenPlatforms: AppProfile.policy.unhiddenIMChannels(),
    isOwnOrganization: isTorvaneOrganization(orgId),
    hasTambloBrand: resolveTambloBrand(orgId ?? undefined) !== undefined,
    isCustomerProfile: AppProfile.isCustomerProfile,
    isAllowed: (platform) => AppProfile.policy.allows('imChannels.allowed', platform),
  }),
  getOrganizationId: () => getAuthManagerV2().getUser()?.orgId,
  isRemoteGateOpen: (channelId) => channelId === 'msteams' && teamsGate.get(),
});

/** Calls the listener whenever the policies may allow something else. `isCurrent` says whether that still applies. */
export function onAvailabilityChanged(listener: (isCurrent?: () => boolean) => void): Dispose {
  const subscriptions = [
    serviceImChannelPolicy.onApplied(listener),
    enterpriseImChannelPolicy.onChange(() => listener()),
    enableAllChannelsGate.onChange(() => listener()),
  ];
  return () => disposeAll(subscriptions);
}

/** Returns the organisation's policy as it is now, and asks for newer ones, which may arrive later. */
export function refreshEnterpriseIMPolicies(reason: string): EnterprisePolicyState {
  getConfigService()
    .refreshConfigService()
    .catch((error: unknown) => {
      const data = { error: errorMessage(error) };
      log.warn('MIRT IM policy recovery request failed unexpectedly', data);
    });
  getClientConfigService()
    .requestModuleRefresh(
      ENTERPRISE_SETTINGS_SOURCE_ID,
      ENTERPRISE_IM_CHANNEL_MODULE_KEY,
      'respect-backoff',
      reason,
    )
    .catch((error: unknown) => {
      log.warn('Biz IM policy refresh request failed', { error: errorMessage(error) });
    });
  return getEnterprisePolicy();
}

function getEnterprisePolicy(): EnterprisePolicyState {
  return readEnterprisePolicy(enterpriseImChannelPolicy.get());
}

/** Returns whether the product profile has the platform at all. */
function isPlatformEnabled(platform: string): boolean {
  if (platform === 'tamblo-global' && !AppProfile.policy.internationalTambloEnabled()) return false;
  return AppProfile.ui.isVisible('imChannels', platform);
}
