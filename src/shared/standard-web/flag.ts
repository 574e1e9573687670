import type { FeatureFlag } from '#shared/feature-flags.ts';

/** Whether any links belong to business pages. */
export const standardWebFlag: FeatureFlag = { name: 'businessPagesEnabled', defaultValue: false };

/** Whether business pages open signed in. */
export const businessPageAutoLoginFlag: FeatureFlag = {
  name: 'businessPageAutoLoginEnabled',
  defaultValue: true,
};
