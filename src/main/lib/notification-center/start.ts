import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { followIdentity } from '#main/auth/identity/follow-identity.ts';
import { getDeviceGateway } from '#main/lib/device-sync/gateway/current-gateway.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { AsyncDispose, Dispose } from '#shared/async/disposable.ts';
import {
  isNotificationCenterEnabled,
  registerNotificationCenterFeature,
  subscribeNotificationCenterGate,
} from './feature.ts';
import { NotificationCenter } from './notification-center.ts';

const log = createCategoryLogger('NotificationCenter');
let center: NotificationCenter | undefined;

export function getNotificationCenter(): NotificationCenter {
  return (center ??= new NotificationCenter({ gateway: getDeviceGateway(), log }));
}

/** Shows whoever is signed in the messages of the service, while it offers that. */
export function startNotificationCenter(): AsyncDispose {
  const stopFeature = registerNotificationCenterFeature();
  const stopFollowing = followIdentity({
    accounts: getAuthManagerV2(),
    activate(scope, ending) {
      let stop: Dispose | undefined;
      const restart = (): void => {
        stop?.();
        stop = isNotificationCenterEnabled() ? getNotificationCenter().start(scope) : undefined;
      };
      ending.add(subscribeNotificationCenterGate(restart));
      ending.add(() => stop?.());
      restart();
    },
    log,
  });
  return async () => {
    await stopFollowing();
    stopFeature();
  };
}
