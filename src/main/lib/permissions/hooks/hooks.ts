import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import type { ProfileHttpHooks } from '#shared/profile/schema/hooks.ts';
import { resolveProfileHooksRuntimeStrategy } from '#shared/profile/strategies.ts';
import type { HookConnection } from './call-profile-hook.ts';
import { ClientApprovals } from './client-approvals.ts';
import { ProfileHooks } from './profile-hooks.ts';
import { hasSensitiveWordList } from './sensitive-words.ts';

let profileHooks: ProfileHooks | undefined;
let clientApprovals: ClientApprovals | undefined;

export function getProfileHooks(): ProfileHooks {
  profileHooks ??= createProfileHooks(process.env);
  return profileHooks;
}

/** Returns hooks whose headers can refer only to the given variables. */
export function createProfileHooks(environment: NodeJS.ProcessEnv): ProfileHooks {
  return new ProfileHooks({
    ...openConnection(),
    environment,
    hooks: () => AppProfile.agent.hooks(),
    log: createCategoryLogger('ProfileHooks'),
  });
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
  return (
    checks.length > 0 ||
    hasSensitiveWordList() ||
    getClientApprovals().hasClientApproval('PreUserPromptSubmit')
  );
}

function openConnection(): HookConnection {
  return { fetch: getNetworkRuntime().getFetch(), environment: process.env };
}
