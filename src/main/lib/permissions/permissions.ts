import { getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getLanguage, t } from '#main/lib/desktop/language.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { ApprovalPolicy } from '#shared/chat-session/turn-policy.ts';
import { safeDeleteToolName } from '#shared/mcp/tool-names.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { createAgentGuards, type GuardedAgent } from './agent-guards.ts';
import { getAutoReviewer, getAutoReviewRegistry } from './auto-review/auto-review.ts';
import { getProfileHooks } from './hooks/hooks.ts';
import { HostToolAuthorizer } from './host-tool-authorizer.ts';
import { runtimeInteractionCoordinator } from './interactions/interaction-coordinator.ts';
import { pendingApprovals } from './interactions/pending-approvals.ts';
import { toolConfirmationRegistry } from './interactions/tool-confirmation-registry.ts';
import { permissionModeService } from './permission-mode-service.ts';
import { permissionSandbox } from './permission-sandbox.ts';
import { findSecretRelease } from './secret-release.ts';
import { nameFile } from './place-names.ts';
import { SecurityPolicy } from './policy/security-policy.ts';
import { sessionAutoAllow } from './session-auto-allow.ts';
import { ToolPermissions } from './tool-permissions.ts';

interface BulkDeletionRequest {
  call: { subChatId: string; cwd: string; approvals: ApprovalPolicy; signal: AbortSignal };
  paths: string[];
  count: number;
  toolUseId?: string;
  isPermanent?: boolean;
}

let permissions: ToolPermissions | undefined;
let securityPolicyService: SecurityPolicy | undefined;

export function getSecurityPolicyService(): SecurityPolicy {
  securityPolicyService ??= new SecurityPolicy({
    documents: () => AppProfile.agent.securityPolicy(),
    getIdentityKey: () => getChatIdentityScope()?.identityKey,
    log: createCategoryLogger('SecurityPolicy'),
  });
  return securityPolicyService;
}

function getToolPermissions(): ToolPermissions {
  permissions ??= new ToolPermissions({
    interactions: runtimeInteractionCoordinator,
    approvals: pendingApprovals,
    confirmations: toolConfirmationRegistry,
    autoAllow: sessionAutoAllow,
    modes: permissionModeService,
    policy: getSecurityPolicyService(),
    reviewer: getAutoReviewer(),
    sandbox: permissionSandbox,
    findSecretRelease,
    language: getLanguage,
  });
  return permissions;
}

/** Returns the agent SDK options that guard the SDK's own tools. */
export function guardAgent(
  agent: GuardedAgent,
  profileHooks = getProfileHooks(),
): ReturnType<typeof createAgentGuards> {
  return createAgentGuards(agent, {
    permissions: getToolPermissions(),
    modes: permissionModeService,
    profileHooks,
  });
}

/** Returns the gateway's authoriser. It shares budgets and task-wide approvals with `guardAgent`. */
export function createHostToolAuthorizer(): HostToolAuthorizer {
  return new HostToolAuthorizer({
    permissions: getToolPermissions(),
    profileHooks: getProfileHooks(),
    reviews: getAutoReviewRegistry(),
  });
}

/** Asks the user before many files are deleted. Returns whether they agreed. */
export async function confirmBulkDeletion({
  call,
  paths,
  count,
  toolUseId,
  isPermanent,
}: BulkDeletionRequest): Promise<boolean> {
  const { subChatId, cwd, approvals, signal } = call;
  const denial = await getToolPermissions().confirm({
    subChatId,
    approvals,
    signal,
    toolUseId,
    toolName: safeDeleteToolName,
    input: { paths },
    surfaceDetails: {
      title: t(isPermanent ? 'securityCenter.deletion.permanent' : 'permissions.bulkDeletion', {
        count,
      }),
      subject: paths.map((file) => nameFile(file, cwd)).join('\n'),
    },
  });
  return denial === undefined;
}
