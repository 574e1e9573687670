import { executionEnvironmentStore } from '#main/lib/host-tools/shell/execution-environment-store.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { QueryOptions } from '#platform/agent-sdk/options.ts';
import { listAgentExtensions } from './agent-extension.ts';
import { ProfileAgentRuntime, type TurnFacts } from './profile-agent-runtime.ts';

type HookFactory = (facts: TurnFacts) => NonNullable<QueryOptions['hooks']>;

export interface ProfileAgentRuntimeHooks {
  /** Each hook returns the function that undoes it at the end of the turn. */
  turnPrepareHooks: ((facts: TurnFacts) => () => void)[];
  hookFactories: HookFactory[];
  /** These leave a call's input alone, for engines that run a tool with the input that they announced. */
  engineToolHookFactories: HookFactory[];
  resolveAdditionalDirectories?: (facts: TurnFacts) => Promise<string[]>;
}

let instance: ProfileAgentRuntime | undefined;
let served: readonly unknown[] = [];

/** Returns undefined as long as neither the profile nor a feature has any extensions. */
export function getProfileAgentRuntime(): ProfileAgentRuntime | undefined {
  const extensions = listAgentExtensions();
  if (extensions.length === 0) return undefined;
  const isServed = extensions.every((each, position) => each === served[position]);
  if (instance && isServed && extensions.length === served.length) return instance;
  served = extensions;
  instance = new ProfileAgentRuntime(extensions, {
    executionEnv: (subChatId) => executionEnvironmentStore.get(subChatId),
    warn: (message, details) => createCategoryLogger('ProfileAgent').warn(message, details),
  });
  return instance;
}

export function getProfileAgentRuntimeHooks(
  runtime = getProfileAgentRuntime(),
): ProfileAgentRuntimeHooks {
  if (!runtime) return { turnPrepareHooks: [], hookFactories: [], engineToolHookFactories: [] };
  return {
    turnPrepareHooks: [(facts) => runtime.prepareTurn(facts)],
    hookFactories: [(facts) => runtime.compactHook(facts)],
    engineToolHookFactories: [(facts) => ({ PreToolUse: runtime.toolUseHooks(facts, false) })],
    ...(runtime.contributesAdditionalDirectories && {
      resolveAdditionalDirectories: (facts) => runtime.resolveAdditionalDirectories(facts),
    }),
  };
}
