/** The switches that pages read, with the values that apply until the main process has answered. */
export const defaultFeatureFlags = {
  agentMessageSteeringEnabled: false,
  allowCustomModels: true,
  artifactSpaceEnabled: true,
  canPurchaseResourcePackage: false,
  creationStudioEntryEnabled: false,
  creditWarningEnabled: false,
  debugTabEnabled: false,
  flickoWorkspaceEnabled: false,
  knowledgeBaseEnabled: false,
  loadingGameEnabled: false,
  pageMentionEnabled: true,
  pagesEnabled: true,
  proactiveWorkEnabled: false,
  referralEntryEnabled: false,
  taskCenterEntryEnabled: false,
  telecomPartnerBenefitEnabled: false,
  workbenchTabContextMenuEnabled: false,
};

export type FeatureFlags = typeof defaultFeatureFlags;
