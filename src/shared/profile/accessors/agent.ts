import type { ProfileState } from '../profile-state.ts';
import type { ProfileRuntime } from '../runtime-schema.ts';
import { SECURITY_POLICY_MODE_DOCUMENTS } from '../security-policy.ts';

type GlobalProtection = NonNullable<
  NonNullable<NonNullable<ProfileRuntime['agent']>['policy']>['globalProtection']
>;

const noHooks = Object.freeze({});
const noProtection: GlobalProtection = Object.freeze({});

/** Applications get the fast mode, and so do models on this device, which read slowly. */
const defaultExecutionModes = {
  recommendations: [
    { modeId: 'fast', harness: 'opencode', catalogSource: 'local-inference' },
    { modeId: 'fast', harness: 'opencode', executionScope: 'application' },
  ],
} as const;

export function agentAccessors(profile: ProfileState) {
  const policy = () => profile.effective?.agent?.policy;

  return {
    /** Whether new sessions may choose among engines; undefined leaves it to the remote configuration. */
    harnessMultiCliOverride: (): boolean | undefined =>
      policy()?.harnessMultiCliUseProfile ? (policy()?.harnessMultiCliEnabled ?? false) : undefined,
    executionModes: () => policy()?.executionModes ?? defaultExecutionModes,
    isStandardMcpAppEnabled: (serverName: string, resourceUri: string): boolean =>
      policy()?.standardMcpApps?.some(
        (app) => app.serverName === serverName && app.resourceUri === resourceUri,
      ) ?? false,
    awarenessSinkConfig: () => profile.effective?.agent?.awarenessSinkConfig,
    autoReviewStatusDelayMs: (): number => policy()?.autoReviewStatusDelayMs ?? 1000,
    autoReview: () => ({
      deadlineMs: policy()?.autoReviewDeadlineMs ?? 30_000,
      timeoutPolicy: policy()?.autoReviewTimeoutPolicy ?? 'allow',
      failurePolicy: policy()?.autoReviewFailurePolicy ?? 'allow_turn',
      triggerStrategy: policy()?.autoReviewTriggerStrategy ?? 'on_request',
      rulesEnabled: policy()?.autoReviewRulesEnabled ?? true,
      preparationEnabled: policy()?.autoReviewPreparationEnabled ?? true,
      maxConcurrentReviews: policy()?.autoReviewMaxConcurrentReviews ?? 4,
      model: policy()?.autoReviewModel?.trim() ?? '',
      contextWindow: policy()?.autoReviewContextWindow ?? 32_768,
    }),
    /** Each document comes whole, from the profile or built in. */
    securityPolicy() {
      const modes = policy()?.securityPolicy?.modes;
      const builtIn = SECURITY_POLICY_MODE_DOCUMENTS;
      return {
        request_approval: modes?.requestApproval ?? builtIn.request_approval,
        auto_review: modes?.autoReview ?? builtIn.auto_review,
        full_access: modes?.fullAccess ?? builtIn.full_access,
      };
    },
    sandboxExecutionEnvironment: () => policy()?.sandboxExecutionEnvironment,
    remoteControlDisabled: (): boolean => policy()?.remoteControlDisabled ?? false,
    hooks: () => profile.effective?.agent?.hooks ?? noHooks,
    modelGateway: () => profile.effective?.agent?.modelGateway,
    isDesktopSessionReportEnabled: (): boolean => policy()?.desktopSessionReportEnabled !== false,
    /** Only what was delivered: false means switched off, a missing field leaves the choice to the user. */
    globalProtection: (): GlobalProtection => policy()?.globalProtection ?? noProtection,
    managedGlobalProtectionFields: () => managedGlobalProtectionFields(policy()?.globalProtection),
  };
}

/** The settings that the organisation decides, and the user therefore cannot. */
export function managedGlobalProtectionFields(protection: GlobalProtection = {}): string[] {
  const { sensitiveDataDetection: detection, ...rest } = protection;
  const sensitiveData =
    typeof detection === 'boolean'
      ? { sensitiveDataDetection: detection }
      : {
          sensitiveDataDetection: detection?.enabled,
          sensitiveDataDefaultAction: detection?.defaultAction || undefined,
          sensitiveDataRules: detection?.rules,
          sensitiveDataPrefilter: detection?.prefilter,
          sensitiveDataFilter: detection?.filter,
        };
  const fields = {
    ...sensitiveData,
    fileDeleteProtection: rest.fileDeleteProtection,
    bulkDeleteProtection: rest.bulkDeleteProtection,
    bulkDeleteThreshold: rest.bulkDeleteThreshold,
  };
  return Object.entries(fields)
    .filter(([, value]) => value !== undefined)
    .map(([name]) => name);
}
