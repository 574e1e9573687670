import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { readProxySetting } from '#main/lib/data/settings/proxy-choice.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { isProxyBypassed } from '#main/lib/network/bypass-list.ts';
import { ChromiumProxy } from '#main/lib/network/proxy/chromium-proxy.ts';
import {
  announceNetworkReturn,
  hasNetworkFollowers,
  watchNetworkReturn,
} from '#main/lib/network/network-return.ts';
import { whenLocalServicesReady } from '#main/lib/network/transport/address-map.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { getProxyController } from '#main/lib/network/proxy/proxy-controller.ts';
import { whenFirstDrawn } from '#main/lib/system/lifecycle/first-drawing.ts';

/** Routes this process and the browser as the stored setting says. */
export async function applyStoredProxySetting(): Promise<void> {
  const { guests, power, session, secrets } = getShell();
  const controller = getProxyController();
  const log = createCategoryLogger('Proxy');
  // All partitions live in one browser process and share its proxy.
  controller.registerBrowser(new ChromiumProxy({ getSession: () => session, log }));
  guests.useProxy((url) => {
    const { proxyUrl, noProxy } = controller.route;
    return isProxyBypassed(url, noProxy) ? undefined : proxyUrl;
  });
  await controller.apply(readProxySetting(secrets), 'startup', whenRequestsMayStart());
  const followSystemProxy = (): void => void controller.followSystemProxy();
  const onReturn = (): void => {
    announceNetworkReturn();
    followSystemProxy();
  };
  power.onResumed(onReturn);
  watchNetworkReturn({
    isNeeded: () => controller.followsSystem || hasNetworkFollowers(),
    onReturn,
  });
  getNetworkRuntime().onProxyLost(followSystemProxy);
  controller.watchSystemProxy();
}

/**
 * Resolves when the first page is drawn, because the first requests block this process while the browser waits for it.
 * An account that has to be verified is an exception, since the page depends on the answer.
 */
async function whenRequestsMayStart(): Promise<void> {
  const accounts = getAuthManagerV2();
  await new Promise<void>((resolve) => {
    const stop = accounts.onLocalIdentityStatusChanged(() => {
      if (accounts.getLocalIdentityStatus().state === 'unverified') resolve();
    });
    void whenFirstDrawn().then(() => {
      stop();
      resolve();
    });
  });
  await whenLocalServicesReady();
}
