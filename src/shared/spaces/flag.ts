import type { FeatureFlag } from '#shared/feature-flags.ts';

/** Whether the account can have a personal assistant. */
export const personalAssistantFlag: FeatureFlag = {
  name: 'personalAssistantEnabled',
  defaultValue: false,
};

/** Whether the account belongs to an organisation, whose members can share spaces. */
export const teamSpacesFlag: FeatureFlag = { name: 'teamSpacesEnabled', defaultValue: false };
