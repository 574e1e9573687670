import type { FeatureFlag } from '#shared/feature-flags.ts';

/** Whether the account has an inbox for messages of the service. */
export const notificationCenterFlag: FeatureFlag = {
  name: 'notificationCenterEnabled',
  defaultValue: false,
};

/** Rises whenever the inbox may have become another one. Subscriptions of an earlier revision end. */
export const notificationCenterRevisionFlag: FeatureFlag<number> = {
  name: 'notificationCenterRevision',
  defaultValue: 0,
};
