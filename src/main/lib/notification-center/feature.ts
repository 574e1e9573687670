import { TRPCError } from '@trpc/server';
import { isDeepStrictEqual } from 'node:util';
import { defineGate } from '#main/lib/config/gates/gate.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { exposeFeatureFlag } from '#main/lib/remote-config/page-flags.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import {
  notificationCenterFlag,
  notificationCenterRevisionFlag,
} from '#shared/notification-center/flag.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';

const log = createCategoryLogger('NotificationCenter');

const remoteGate = defineGate({
  key: 'notification-center.enabled',
  defaultValue: false,
  rule: (value) => value === true,
  remoteOnly: true,
});

const changes = new Emitter((error) => log.warn('Notification gate listener failed', { error }));
let revision = 0;

/** Calls the listener after each change that can make the inbox another one. */
export const subscribeNotificationCenterGate = changes.on;

export function isNotificationCenterEnabled(): boolean {
  return remoteGate.get() && AppProfile.policy.flag('notifications.enabled');
}

export function getNotificationCenterGateRevision(): number {
  return revision;
}

/** Follows the service's switch and the app mode, and tells pages, until disposed. */
export function registerNotificationCenterFeature(): Dispose {
  const read = (): unknown[] => [
    AppProfile.appModeId,
    AppProfile.policy.flag('notifications.enabled'),
    remoteGate.get(),
  ];
  let state = read();
  const follow = (): void => {
    const next = read();
    if (isDeepStrictEqual(next, state)) return;
    state = next;
    revision += 1;
    changes.emit();
  };
  const stops = [
    AppProfile.onRuntimeChange(follow),
    remoteGate.onChange(follow),
    // Pages subscribe with the revision, so they learn it first.
    exposeFeatureFlag(notificationCenterRevisionFlag, {
      get: getNotificationCenterGateRevision,
      onChange: changes.on,
    }),
    exposeFeatureFlag(notificationCenterFlag, {
      get: isNotificationCenterEnabled,
      onChange: changes.on,
    }),
  ];
  return () => disposeAll(stops);
}

/** What a page's subscription depends on. Call `assertCurrent` before each delivery. */
export function captureNotificationCenterSubscriptionLease(
  gateRevision = getNotificationCenterGateRevision(),
): { assertCurrent: () => void } {
  if (!isNotificationCenterEnabled()) throw refusal('NOTIFICATION_DISABLED');
  const assertCurrent = (): void => {
    if (isNotificationCenterEnabled() && gateRevision === revision) return;
    throw refusal('NOTIFICATION_CONTEXT_STALE');
  };
  assertCurrent();
  return { assertCurrent };
}

function refusal(message: string): TRPCError {
  return new TRPCError({ code: 'PRECONDITION_FAILED', message });
}
