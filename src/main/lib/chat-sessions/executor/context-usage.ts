import type { MainSessionRuntimes } from '#main/lib/agent-engines/main-session/main-session-runtimes.ts';
import { updateSubChatContextUsageSnapshot } from '#main/lib/data/chats/context-usage.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

interface Deps {
  runtimes: Pick<MainSessionRuntimes, 'getMainSessionContextUsage'>;
  log: CategoryLogger;
}

/** Keeps with the conversation what fills its agent's context after a turn. Nobody waits for that. */
export async function refreshContextUsageDetailsInBackground(
  subChatId: string,
  { runtimes, log }: Deps,
): Promise<void> {
  try {
    const usage = await runtimes.getMainSessionContextUsage(subChatId);
    if (usage) updateSubChatContextUsageSnapshot(subChatId, usage);
  } catch (error) {
    const facts = { subChat: subChatId.slice(-8), error: errorMessage(error) };
    log.warn('Failed to refresh detailed context usage snapshot', facts);
  }
}
