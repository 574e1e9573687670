import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { registerFeatureGate } from '#main/lib/config/gates/gate-registry.ts';
import { getDeviceUserDataDir } from '#main/lib/data/paths/path-manager.ts';
import { t } from '#main/lib/desktop/language.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { executionEnvironmentStore } from '../../shell/execution-environment-store.ts';
import { sandboxConversations } from '../conversations.ts';
import { LocalOverrideStore, VZX_DEBUG_RULES_COORDINATE } from './local-overrides.ts';
import { isNetworkControlSupported, NetworkControl } from './network-control.ts';
import { getVzxDebugNetworkPolicy } from './network-policy.ts';
import { createConnectionOpener } from './outbound.ts';
import { SandboxNetwork } from './sandbox-network.ts';

let overrides: LocalOverrideStore | undefined;
let control: NetworkControl | undefined;
let network: SandboxNetwork | undefined;

export function getLocalOverrides(): LocalOverrideStore {
  overrides ??= new LocalOverrideStore({
    isNetworkControlSupported,
    getDeploymentEnvironment: () => getServiceEndpoints().getDeploymentEnvironment(),
    getAuthContext: () => getAuthManagerV2().getAuthRuntimeLaunchContextSnapshot(),
    getUserDataDirectory: getDeviceUserDataDir,
  });
  return overrides;
}

export function getNetworkControl(): NetworkControl {
  control ??= new NetworkControl({
    isSupported: isNetworkControlSupported,
    environments: executionEnvironmentStore,
    overrides: getLocalOverrides(),
    registerGate: registerFeatureGate,
    getAccounts: getAuthManagerV2,
    onProfileChange: (listener) => AppProfile.onRuntimeChange(listener),
  });
  return control;
}

export function getSandboxNetwork(): SandboxNetwork {
  const { namespace, key } = VZX_DEBUG_RULES_COORDINATE;
  network ??= new SandboxNetwork({
    getManagedSignal: (subChatId) => getNetworkControl().getVzxManagedNetworkSignal(subChatId),
    getDebugPolicy: () =>
      getVzxDebugNetworkPolicy(getLocalOverrides().readLocalMirtOverride(namespace, key)),
    hasFullAccess: (subChatId) => sandboxConversations.hasFullAccess(subChatId),
    isForGuest: (subChatId) => sandboxConversations.isForGuest(subChatId),
    open: createConnectionOpener({
      findUpstreamProxy: (url) => getNetworkRuntime().findProxyFor(url),
    }),
    captureAsk: sandboxConversations.captureAsk,
    t,
  });
  return network;
}
