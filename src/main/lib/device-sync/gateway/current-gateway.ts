import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { getApplicationVersion } from '#main/lib/config/release.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { readAddressMap } from '#main/lib/network/transport/address-map.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import type { GatewayDiscovery } from '#shared/profile/deployments.ts';
import { DeviceGateway } from './device-gateway.ts';
import { DeviceManagement } from './device-management.ts';
import {
  getPersistedGatewayDeviceId,
  initHarmonyDeviceName,
  resolveDeviceDisplayName,
} from './device-name.ts';
import { dispatchGatewayPush } from './push-dispatch.ts';
import { onRemoteAccessChanged, resolveConnectablePublication } from './remote-access.ts';
import { RemoteConnections } from './remote-connections.ts';
import { remoteRollout } from './remote-rollout.ts';

const log = createCategoryLogger('Gateway');
let gateway: DeviceGateway | undefined;

/** Returns the connection to the device gateway, which everybody shares. It is closed until somebody requests it. */
export function getDeviceGateway(): DeviceGateway {
  gateway ??= new DeviceGateway({
    accounts: getAuthManagerV2(),
    getDiscovery: readGatewayDiscovery,
    fetch: (input, init) => getNetworkRuntime().getFetch()(input as string, init),
    getDeviceId: getPersistedGatewayDeviceId,
    getDeviceName: resolveDeviceDisplayName,
    platform: process.platform,
    appVersion: getApplicationVersion(),
    getAccess: () => ({
      connectable: resolveConnectablePublication().value,
      hidesFeedback: !AppProfile.feedback.isOffered(),
    }),
    // This includes every change of the profile.
    onAccessChanged: onRemoteAccessChanged,
    onRequested: followDevices,
    dispatchPush: dispatchGatewayPush,
    log,
  });
  return gateway;
}

let management: DeviceManagement | undefined;

export function getDeviceManagement(): DeviceManagement {
  return (management ??= new DeviceManagement({
    gateway: getDeviceGateway(),
    getUserId: () => getAuthManagerV2().getUser()?.id,
  }));
}

let connections: RemoteConnections | undefined;

/** Returns the connections to the user's other computers, or undefined while nobody uses the gateway. */
export function findRemoteConnections(): RemoteConnections | undefined {
  return connections;
}

function followDevices(current: DeviceGateway): Dispose {
  initHarmonyDeviceName(() => {
    const userId = getAuthManagerV2().getUser()?.id;
    if (userId) current.refreshGatewayDeviceDisplayName(userId);
  });
  const own = new RemoteConnections({
    gateway: current,
    management: getDeviceManagement(),
    policy: {
      areNonLocalSessionsEnabled: () => AppProfile.policy.flag('sessions.nonLocalSessionsEnabled'),
      getRollout: remoteRollout.get,
      onChanged(listener) {
        const stops = [AppProfile.onRuntimeChange(listener), remoteRollout.onChange(listener)];
        return () => disposeAll(stops);
      },
    },
  });
  connections = own;
  const stopFollowing = getDeviceManagement().followDevices();
  return () => {
    stopFollowing();
    own.dispose();
    connections = undefined;
  };
}

let hasWarned = false;

/** In development, the local services have a gateway of their own. */
export function readGatewayDiscovery(): GatewayDiscovery | null {
  const local = readAddressMap(process.env)?.gatewayDiscovery;
  if (local) return local;
  try {
    return getServiceEndpoints().getDeploymentServices()?.gatewayDiscovery ?? null;
  } catch (error) {
    // The services of the deployment do not match its sign-in. Nobody can be signed in then.
    if (!hasWarned) log.warn('No device gateway', { error: errorMessage(error) });
    hasWarned = true;
    return null;
  }
}
