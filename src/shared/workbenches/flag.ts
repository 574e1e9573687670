import type { FeatureFlag } from '#shared/feature-flags.ts';

/** Whether the identity has a workbench package, or a market that offers some. */
export const workbenchesFlag: FeatureFlag = { name: 'workbenchesOffered', defaultValue: false };
