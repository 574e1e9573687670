import type { FeatureFlag } from '#shared/feature-flags.ts';

/** Whether the user wants the microphone beside the message box. */
export const voiceInputFlag: FeatureFlag = { name: 'voiceInputEnabled', defaultValue: true };
