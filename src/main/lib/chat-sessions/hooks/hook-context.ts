import { requireChatIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { HookFactoryContext } from '#main/lib/permissions/hooks/plan/hook-factory.ts';
import type { TurnPolicy } from '#shared/chat-session/turn-policy.ts';
import { errorName } from '#shared/errors.ts';
import { executionEnvironmentOf } from '../environment/policy-environment.ts';
import { loadAppSkillAlias } from '../skill-mentions/turn-skill-mentions.ts';
import type { RunningTurn } from '../turns/running-turn.ts';

export interface HookedSession {
  chatId: string;
  subChatId: string;
  cwd: string;
  policy: TurnPolicy;
  closed: AbortSignal;
  getRunningTurn: () => RunningTurn | undefined;
}

const log = createCategoryLogger('Hooks');

/** Returns what the hook factories may know of a session and of whichever turn it is running. */
export function createHookFactoryContext(session: HookedSession): HookFactoryContext {
  const { chatId, subChatId, cwd, policy, getRunningTurn } = session;
  const scope = requireChatIdentityScope();
  return {
    chatId,
    subChatId,
    cwd,
    executionEnv: executionEnvironmentOf(policy),
    get streamId() {
      return getRunningTurn()?.assistantMessageId;
    },
    get userMessageId() {
      return [...(getRunningTurn()?.inputIds ?? [])].at(-1);
    },
    get abortSignal() {
      return getRunningTurn()?.signal;
    },
    getEmitter: () => getRunningTurn()?.emit,
    safeEmit(event) {
      try {
        runWithChatIdentityScope(scope, () => getRunningTurn()?.emit?.(event));
      } catch (error) {
        log.warn('Failed to emit the event of a hook', { errorName: errorName(error) });
      }
    },
    async resolveAppSkillAlias(name) {
      const alias = await runWithChatIdentityScope(scope, () =>
        loadAppSkillAlias(policy.skills ?? 'all'),
      );
      return alias(name);
    },
  };
}
