import type { FeatureFlag } from '#shared/feature-flags.ts';

/** Whether the identity may use applications. */
export const appsFlag: FeatureFlag = { name: 'appsEnabled', defaultValue: false };
