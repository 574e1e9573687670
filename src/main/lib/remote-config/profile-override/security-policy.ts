import * as z from 'zod';
import type { ProfileRuntime } from '#shared/profile/runtime-schema.ts';
import {
  SECURITY_POLICY_DSL_VERSION,
  SECURITY_POLICY_MODE_DOCUMENTS,
} from '#shared/profile/security-policy.ts';
import { type ParsedOverride, parseModulePolicy } from './override-documents.ts';

type AgentOverride = ParsedOverride<ProfileRuntime['agent']>;

function modeWithRulesSchema({ mustBeEnabled }: { mustBeEnabled: boolean }) {
  return z
    .strictObject({
      enabled: mustBeEnabled ? z.literal(true) : z.boolean(),
      dslVersion: z.literal(SECURITY_POLICY_DSL_VERSION).optional(),
      rules: z.string().optional(),
    })
    .superRefine(({ enabled, dslVersion, rules }, context) => {
      const report = (field: string, message: string): void =>
        context.addIssue({ code: 'custom', path: [field], message });
      if (enabled && !dslVersion) report('dslVersion', 'enabled mode requires dslVersion');
      if (enabled && rules === undefined) report('rules', 'enabled mode requires rules');
      if (!enabled && (dslVersion || rules !== undefined)) {
        report('rules', 'disabled mode cannot carry rules');
      }
    });
}

const documentSchema = z.lazy(() => {
  const optionalMode = modeWithRulesSchema({ mustBeEnabled: false }).optional();
  const modes = z.object({
    // Every restricted mode falls back to manual approval.
    request_approval: modeWithRulesSchema({ mustBeEnabled: true }).optional(),
    auto_review: optionalMode,
    full_access: optionalMode,
  });
  return z.object({
    approval: z.object({ modes: modes.optional() }).optional(),
    // The schema of the runtime override validates this record.
    globalProtection: z.unknown().optional(),
  });
});

/** Converts a security policy document into the `agent` module of an override. */
export function parseSecurityPolicyProfileOverride(document: unknown): AgentOverride {
  const { data, error } = documentSchema.safeParse(document);
  if (error) return { success: false, issues: error.issues };
  const { globalProtection, approval: { modes } = {} } = data;
  if (!modes && globalProtection === undefined) return { success: true, value: undefined };
  const securityPolicy = modes && {
    modes: {
      requestApproval: modes.request_approval,
      autoReview: modes.auto_review,
      fullAccess: modes.full_access,
    },
  };
  return parseModulePolicy('agent', { securityPolicy, globalProtection });
}

/** Parses the policy of the standard edition, which may switch automatic review on or off but not set its rules. */
export function parseStandardSecurityPolicyProfileOverride(raw: unknown): AgentOverride {
  const { data, error } = documentSchema.safeParse(raw);
  if (error) return { success: false, issues: error.issues };
  const modes = data.approval?.modes;
  if (modes?.auto_review?.enabled) modes.auto_review = SECURITY_POLICY_MODE_DOCUMENTS.auto_review;
  return parseSecurityPolicyProfileOverride(data);
}
