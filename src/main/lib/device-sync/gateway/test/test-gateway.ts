import { onTestFinished, vi } from 'vitest';
import { addressMapVariable } from '#shared/address-map.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { signInTestAccount, type TestAccount } from '#test/account.ts';
import { eventually } from '#test/eventually.ts';
import { DeviceGateway } from '../device-gateway.ts';
import { dispatchGatewayPush } from '../push-dispatch.ts';

/** Signs in to a local back end whose device gateway computers can reach. */
export async function setUpGateway(): Promise<TestAccount> {
  const account = await signInTestAccount();
  vi.stubEnv(addressMapVariable, account.backend.addressMapFile);
  onTestFinished(() => void vi.unstubAllEnvs());
  return account;
}

/** Creates the gateway of one of the user's computers. */
export function createGateway(
  { backend, manager }: TestAccount,
  deviceId = 'desk',
  getDeviceName = () => `The ${deviceId}`,
): DeviceGateway {
  return new DeviceGateway({
    accounts: manager,
    getDiscovery: () => backend.addressMap.gatewayDiscovery ?? null,
    fetch: backend.fetch,
    getDeviceId: () => deviceId,
    getDeviceName,
    platform: 'linux',
    appVersion: '1.0.0',
    getAccess: () => ({ connectable: true }),
    onAccessChanged: new Emitter().on,
    dispatchPush: dispatchGatewayPush,
    firstRetryMs: 5,
    log,
  });
}

export async function connectComputer(
  ...options: Parameters<typeof createGateway>
): Promise<DeviceGateway> {
  const gateway = createGateway(...options);
  onTestFinished(gateway.requestConnection());
  await eventually(() => gateway.isGatewayConnected()).toBe(true);
  return gateway;
}
