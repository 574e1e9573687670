import type { FeatureFlag } from '#shared/feature-flags.ts';

/** Whether there is another program on this computer whose data can be imported. */
export const dataImportFlag: FeatureFlag = { name: 'dataImportAvailable', defaultValue: false };

/** Whether there is data that all accounts of this computer once shared, and the user may move it. */
export const oldDataFlag: FeatureFlag = { name: 'oldDataAvailable', defaultValue: false };
