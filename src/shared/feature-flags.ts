/** The older switches that pages read, with the values that apply until the main process has answered. */
export const defaultFeatureFlags = {
  agentMessageSteeringEnabled: false,
  allowCustomModels: true,
  artifactSpaceEnabled: true,
  canPurchaseResourcePackage: false,
  creationStudioEntryEnabled: false,
  creditWarningEnabled: false,
  debugTabEnabled: false,
  enableAllChannels: false,
  flickoWorkspaceEnabled: false,
  imChannelGates: { msteams: false },
  knowledgeBaseEnabled: false,
  loadingGameEnabled: false,
  mobileVisible: false,
  pageMentionEnabled: true,
  proactiveWorkEnabled: false,
  referralEntryEnabled: false,
  taskCenterEntryEnabled: false,
  telecomPartnerBenefitEnabled: false,
  workbenchTabContextMenuEnabled: false,
};

export type FeatureFlags = typeof defaultFeatureFlags;

/** A switch that a feature declares itself, with the value that applies until the main process has answered. */
export interface FeatureFlag<Value = boolean> {
  name: string;
  defaultValue: Value;
}

/** Returns a switch's value from the answer of the main process. */
export function readFeatureFlag(
  flags: FeatureFlags,
  flag: keyof FeatureFlags | FeatureFlag<unknown>,
): unknown {
  if (typeof flag === 'string') return flags[flag];
  return Object.hasOwn(flags, flag.name) ? Reflect.get(flags, flag.name) : flag.defaultValue;
}
