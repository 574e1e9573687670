import type { FeatureFlag } from '#shared/feature-flags.ts';

/** Whether the account can publish pages. */
export const pagesFlag: FeatureFlag = { name: 'pagesEnabled', defaultValue: true };
