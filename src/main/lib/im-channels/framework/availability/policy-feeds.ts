import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { addGateFeature } from '#main/lib/config/gates/gate-registry.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { imChannelClientConfigAdapter } from '#main/lib/remote-config/client-config/adapters/im-channel.ts';
import { ImChannelPolicyFeed } from '#main/lib/remote-config/gates/im-channel-policy.ts';
import { exposeFeatureFlag } from '#main/lib/remote-config/page-flags.ts';
import { getConfigService } from '#main/lib/remote-config/service/remote-config.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { enableAllChannelsGate, serviceImChannelPolicy } from './current-availability.ts';
import { registerImChannelTeamsFeature, teamsGate } from './teams-gate.ts';

/** Keeps the policies and gates for chat platforms up to date, until disposed. */
export function followChannelPolicies(): Dispose {
  const accounts = getAuthManagerV2();
  const isPremiumLoginSession = (): boolean => accounts.getAuthRealm() === 'premiumIam';
  const { handleIMChannelPolicyChange } = serviceImChannelPolicy;
  const service = getConfigService();
  const feed = new ImChannelPolicyFeed({
    service,
    handleIMChannelPolicyChange,
    isPremiumLoginSession,
    log: createCategoryLogger('ImChannels'),
  });
  const applyPremiumPolicy = (): void => {
    if (!isPremiumLoginSession()) return;
    const readOrganization = (): string | undefined => accounts.getUser()?.orgId ?? undefined;
    const orgId = readOrganization();
    const isCurrent = (): boolean => readOrganization() === orgId;
    void handleIMChannelPolicyChange(imChannelClientConfigAdapter.get(), { orgId, isCurrent });
  };
  let stopWaiting: Dispose = () => {};
  const subscriptions = [
    addGateFeature(registerImChannelTeamsFeature),
    addGateFeature((scope) => {
      const orgId = scope?.orgId;
      stopWaiting();
      serviceImChannelPolicy.restore(orgId);
      feed.register();
      if (!orgId) return applyPremiumPolicy();
      stopWaiting = service.ready.onConfigServiceReady(async (isCurrent) => {
        await feed.applyConfirmedIMChannelPolicyForOrg(orgId, isCurrent);
      });
    }),
    // A premium deployment keeps the policy in its configuration document.
    imChannelClientConfigAdapter.onChange(applyPremiumPolicy),
    exposeFeatureFlag('enableAllChannels', enableAllChannelsGate),
    exposeFeatureFlag('imChannelGates', {
      get: readPageGates,
      onChange: teamsGate.onChange,
    }),
  ];
  return () => {
    stopWaiting();
    disposeAll(subscriptions);
  };
}

const openGates = { msteams: true };
const closedGates = { msteams: false };

/** Pages compare the records by identity. */
function readPageGates(): { msteams: boolean } {
  return teamsGate.get() ? openGates : closedGates;
}
