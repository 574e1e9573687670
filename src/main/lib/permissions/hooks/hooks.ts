import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import type { ProfileHttpHooks } from '#shared/profile/schema/hooks.ts';
import { resolveProfileHooksRuntimeStrategy } from '#shared/profile/strategies.ts';
import type { HookConnection } from './call-profile-hook.ts';
import { ClientApprovals } from './client-approvals.ts';
import { ProfileHooks } from './profile-hooks.ts';

let profileHooks: ProfileHooks | undefined;
let clientApprovals: ClientApprovals | undefined;

export function getProfileHooks(): ProfileHooks {
  profileHooks ??= new ProfileHooks({
    ...openConnection(),
    hooks: () => AppProfile.agent.hooks(),
    log: createCategoryLogger('ProfileHooks'),
  });
  return profileHooks;
}

export function getClientApprovals(): ClientApprovals {
  clientApprovals ??= new ClientApprovals({
    ...openConnection(),
    hooks: () => AppProfile.agent.hooks(),
    isEnabled: () => resolveProfileHooksRuntimeStrategy().clientApprovalsV4,
    getProfileGeneration: () => AppProfile.runtimeGeneration,
    log: createCategoryLogger('ClientHooks'),
  });
  return clientApprovals;
}

/** Returns whether the organisation checks prompts, and so may withhold some from the model. */
export function isPromptChecked(): boolean {
  const { UserPromptSubmit: checks = [] }: ProfileHttpHooks = AppProfile.agent.hooks();
  return checks.length > 0 || getClientApprovals().hasClientApproval('PreUserPromptSubmit');
}

function openConnection(): HookConnection {
  return { fetch: getNetworkRuntime().getFetch(), environment: process.env };
}
