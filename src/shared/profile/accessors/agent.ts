import {
  DEFAULT_AGENT_EXECUTION_MODES_POLICY,
  MCP_APP_RUNTIME_DEFAULTS,
} from '../manifest/feature-defaults.ts';
import { policyDefault } from '../manifest/policy-entries.ts';
import type { ProfileState } from '../profile-state.ts';
import type { ProfileRuntime } from '../runtime-schema.ts';

type GlobalProtection = NonNullable<
  NonNullable<NonNullable<ProfileRuntime['agent']>['policy']>['globalProtection']
>;

const noHooks = Object.freeze({});
const noProtection: GlobalProtection = Object.freeze({});

export function agentAccessors(profile: ProfileState) {
  const policy = () => profile.effective?.agent?.policy;

  return {
    /**
     * Returns whether new conversations may choose an engine. Undefined leaves that to the remote configuration.
     */
    harnessMultiCliOverride: (): boolean | undefined =>
      policy()?.harnessMultiCliUseProfile
        ? (policy()?.harnessMultiCliEnabled ?? policyDefault('agent.harnessMultiCliEnabled'))
        : undefined,
    executionModes: () => policy()?.executionModes ?? DEFAULT_AGENT_EXECUTION_MODES_POLICY,
    isStandardMcpAppEnabled: (serverName: string, resourceUri: string): boolean =>
      (policy()?.standardMcpApps ?? MCP_APP_RUNTIME_DEFAULTS.standardMcpApps).some(
        (app) => app.serverName === serverName && app.resourceUri === resourceUri,
      ),
    awarenessSinkConfig: () => profile.effective?.agent?.awarenessSinkConfig,
    autoReviewStatusDelayMs: (): number => policy()?.autoReviewStatusDelayMs ?? 1000,
    autoReview: () => ({
      deadlineMs: policy()?.autoReviewDeadlineMs ?? 30_000,
      timeoutPolicy: policy()?.autoReviewTimeoutPolicy ?? ('ask' as const),
      failurePolicy: policy()?.autoReviewFailurePolicy ?? 'allow_turn',
      triggerStrategy: policy()?.autoReviewTriggerStrategy ?? 'on_request',
      rulesEnabled: policy()?.autoReviewRulesEnabled ?? true,
      preparationEnabled: policy()?.autoReviewPreparationEnabled ?? true,
      maxConcurrentReviews: policy()?.autoReviewMaxConcurrentReviews ?? 4,
      model: policy()?.autoReviewModel?.trim() ?? '',
      contextWindow: policy()?.autoReviewContextWindow ?? 32_768,
    }),
    /** Returns each approval mode's document, from the profile or built in. Documents are never merged. */
    securityPolicy() {
      const modes = policy()?.securityPolicy?.modes;
      return {
        request_approval:
          modes?.requestApproval ?? policyDefault('agent.securityPolicy.modes.requestApproval'),
        auto_review: modes?.autoReview ?? policyDefault('agent.securityPolicy.modes.autoReview'),
        full_access: modes?.fullAccess ?? policyDefault('agent.securityPolicy.modes.fullAccess'),
      };
    },
    sandboxExecutionEnvironment: () => policy()?.sandboxExecutionEnvironment,
    remoteControlDisabled: (): boolean => policy()?.remoteControlDisabled ?? false,
    hooks: () => profile.effective?.agent?.hooks ?? noHooks,
    modelGateway: () => profile.effective?.agent?.modelGateway,
    isDesktopSessionReportEnabled: (): boolean => policy()?.desktopSessionReportEnabled !== false,
    /** Returns only the configured fields: false means off, and a missing field leaves the choice to the user. */
    globalProtection: (): GlobalProtection => policy()?.globalProtection ?? noProtection,
    managedGlobalProtectionFields: () => managedGlobalProtectionFields(policy()?.globalProtection),
  };
}

/** Lists the protection settings that the organisation manages and the user cannot change. */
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
