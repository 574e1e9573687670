import { activeSkillDirectoryStore } from '#main/lib/extensions/skills/active-skill-directories.ts';
import { clearSandboxSession } from '#main/lib/host-tools/sandbox/sandbox.ts';
import { executionEnvironmentStore } from '#main/lib/host-tools/shell/execution-environment-store.ts';
import { getAutoReviewRegistry } from '#main/lib/permissions/auto-review/auto-review.ts';
import { sessionAutoAllow } from '#main/lib/permissions/session-auto-allow.ts';
import { conversationLogger } from '#shared/bound-logger.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { TurnEngines } from '../turns/turn-engine.ts';
import type { UnifiedChatExecutor } from '../executor/unified-chat-executor.ts';
import type { ChatSessionService } from '../turns/chat-session-service.ts';

type Release = (subChatId: string) => unknown;

interface Deps {
  sessions: Pick<ChatSessionService, 'isTaskRunning'>;
  executor: Pick<UnifiedChatExecutor, 'abortTask'>;
  engines: Pick<TurnEngines, 'release'>;
  /** Stops forwarding the conversation's answers to a chat platform. */
  unwatch: Release;
  log: CategoryLogger;
}

/** These steps withdraw what the user has granted a conversation, and what it has loaded. */
export const hostReleases: readonly Release[] = [
  (subChatId) => getAutoReviewRegistry().closeAutoReviewSession(subChatId),
  clearSandboxSession,
  (subChatId) => sessionAutoAllow.clearSessionAutoAllow(subChatId),
  (subChatId) => activeSkillDirectoryStore.clearSession(subChatId),
  (subChatId) => executionEnvironmentStore.clear(subChatId),
];

/** Releases a conversation that stays stored. Every step runs, and the first failure is thrown at the end. */
export async function cleanupSubChatResources(
  subChatId: string,
  { sessions, executor, engines, unwatch, ...deps }: Deps,
  releases = hostReleases,
): Promise<void> {
  const log = conversationLogger(deps.log, subChatId);
  log.debug('Cleaning up subChat resources');
  try {
    if (sessions.isTaskRunning(subChatId)) {
      executor.abortTask(subChatId);
      log.info('Aborted running task');
    }
  } catch (error) {
    log.warn('Failed to abort task', { error: errorMessage(error) });
  }
  const failures: unknown[] = [];
  for (const release of [() => engines.release(subChatId, 'subchat-cleanup'), ...releases]) {
    try {
      await release(subChatId);
    } catch (error) {
      failures.push(error);
    }
  }
  try {
    await unwatch(subChatId);
  } catch (error) {
    log.warn('Failed to unwatch subChat', { error: errorMessage(error) });
  }
  if (failures.length > 0) throw failures[0];
}
