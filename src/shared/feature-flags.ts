/** The switches that pages read, with the values that apply until the main process has answered. */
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
  pagesEnabled: true,
  proactiveWorkEnabled: false,
  referralEntryEnabled: false,
  taskCenterEntryEnabled: false,
  telecomPartnerBenefitEnabled: false,
  workbenchTabContextMenuEnabled: false,
};

export type FeatureFlags = typeof defaultFeatureFlags;
