import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import * as gates from '#main/lib/config/gates/catalogue.ts';
import { addGateFeature } from '#main/lib/config/gates/gate-registry.ts';
import { defineGate } from '#main/lib/config/gates/gate.ts';
import {
  getPluginMarketSource,
  pluginMarketSourceGate,
} from '#main/lib/config/gates/plugin-market-source.ts';
import { onNuvikWorkApiConfigChanged } from '#main/lib/config/product-api/api-config.ts';
import { desktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { type AsyncDispose, type Dispose, DisposableStore } from '#shared/async/disposable.ts';
import { clientConfigVersionKey } from '#shared/client-config.ts';
import { refreshAppModes, startAppModes } from './app-modes/start.ts';
import { getClientConfigService } from './client-config/client-config.ts';
import { keepClientConfigOnAccount, keepGatesOnAccount } from './follow-account.ts';
import { customModelsFlag, registerAccountByokSwitch } from './gates/custom-models.ts';
import { flickoWorkspaceFlag } from './gates/flicko-workspace.ts';
import { registerHistoryDisplayLimitFeature } from './gates/history-display-limit.ts';
import {
  registerHttpdnsAccountFeature,
  registerTlsStrictVerificationFeature,
} from './gates/network-gates.ts';
import { registerPersistedRolloutFeatures } from './gates/persisted-rollouts.ts';
import { exposeFeatureFlag, onFeatureFlagsChanged } from './page-flags.ts';
import { getProfileOverrideService } from './profile-override/profile-override.ts';
import { officeAppsPositionGate, sidebarTextGate } from './profile-override/sidebar-settings.ts';
import { getConfigService } from './service/remote-config.ts';

const clientConfigVersionGate = defineGate<number | null>({
  key: clientConfigVersionKey,
  defaultValue: null,
  rule: (value) => (typeof value === 'number' ? value : undefined),
  remoteOnly: true,
});

/** Makes the gates and the client configuration follow the account until disposed. Never waits for the network. */
export function initConfigService(): AsyncDispose {
  const accounts = getAuthManagerV2();
  const service = getConfigService();
  const clientConfig = getClientConfigService();
  clientConfig.markStorageReady();

  const store = new DisposableStore();
  store.add(() => service.stopConfigService('shutdown'));
  store.add(() => clientConfig.deactivateCurrentIdentity('shutdown'));
  const subscriptions = [
    addGateFeature(registerHistoryDisplayLimitFeature),
    addGateFeature(registerPersistedRolloutFeatures),
    addGateFeature(registerTlsStrictVerificationFeature),
    addGateFeature(registerHttpdnsAccountFeature),
    addGateFeature(registerAccountByokSwitch),
    startAppModes(),
    ...publishToPages(),
    ...followSidebarSettings(),
    clientConfigVersionGate.onChange((version) => {
      if (version === null) return;
      if (version !== clientConfig.serverVersion) void clientConfig.refreshNow();
      // The access policy has its own source, so an up-to-date document says nothing about it.
      refreshAppModes();
    }),
    getShell().power.onResumed(() => void service.refreshConfigService()),
    keepGatesOnAccount(accounts, service, onNuvikWorkApiConfigChanged),
    keepClientConfigOnAccount(accounts, clientConfig, (input, init) =>
      getNetworkRuntime().getFetch()(input, init),
    ),
  ];
  for (const unsubscribe of subscriptions) store.add(unsubscribe);
  return () => store.dispose();
}

function publishToPages(): Dispose[] {
  return [
    onFeatureFlagsChanged((changed) => desktopApiIpc.broadcast('feature-flags:updated', changed)),
    exposeFeatureFlag('allowCustomModels', customModelsFlag),
    exposeFeatureFlag('artifactSpaceEnabled', gates.artifactSpaceGate),
    exposeFeatureFlag('canPurchaseResourcePackage', gates.resourcePackagePurchaseGate),
    exposeFeatureFlag('creationStudioEntryEnabled', gates.creationStudioEntryGate),
    exposeFeatureFlag('creditWarningEnabled', gates.creditWarningGate),
    exposeFeatureFlag('debugTabEnabled', gates.debugTabGate),
    exposeFeatureFlag('flickoWorkspaceEnabled', flickoWorkspaceFlag),
    exposeFeatureFlag('loadingGameEnabled', gates.loadingGameGate),
    exposeFeatureFlag('pageMentionEnabled', gates.pageMentionGate),
    exposeFeatureFlag('proactiveWorkEnabled', gates.proactiveWorkGate),
    exposeFeatureFlag('referralEntryEnabled', gates.referralEntryGate),
    exposeFeatureFlag('taskCenterEntryEnabled', gates.taskCenterEntryGate),
    exposeFeatureFlag('telecomPartnerBenefitEnabled', gates.telecomPartnerBenefitGate),
    exposeFeatureFlag('workbenchTabContextMenuEnabled', gates.workbenchTabContextMenuGate),
    gates.featureAnnouncementDisabledGate.onChange((disabled) =>
      desktopApiIpc.broadcast('feature-announcement:updated', { disabled }),
    ),
    pluginMarketSourceGate.onChange(() =>
      desktopApiIpc.broadcast('plugin-market-source:updated', getPluginMarketSource()),
    ),
  ];
}

function followSidebarSettings(): Dispose[] {
  const overrides = getProfileOverrideService();
  return [
    sidebarTextGate.onChange((text) => {
      if (text !== undefined) overrides.applyMirtSidebarSettings({ text: text ?? undefined });
    }),
    officeAppsPositionGate.onChange((position) => {
      if (position === undefined) return;
      overrides.applyMirtSidebarSettings({ officeAppsPosition: position ?? undefined });
    }),
  ];
}
