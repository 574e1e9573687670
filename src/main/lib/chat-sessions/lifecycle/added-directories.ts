import type { MainSessionRuntimes } from '#main/lib/agent-engines/main-session/main-session-runtimes.ts';
import { listConversationsOfChats } from '#main/lib/data/chats/delete-chats.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';

const log = createCategoryLogger('ChatDirectories');

/**
 * Opens further directories of a chat to the agents that are at work in it. The others get them with their next
 * turn.
 */
export async function syncAddedDirectoriesToActiveMainSessions(
  chatId: string,
  directories: readonly string[],
  runtimes: Pick<MainSessionRuntimes, 'addMainSessionDirectories'>,
): Promise<void> {
  const answers = await Promise.allSettled(
    listConversationsOfChats([chatId]).map(({ id }) =>
      runtimes.addMainSessionDirectories(id, directories),
    ),
  );
  const opened = answers.filter((answer) => answer.status === 'fulfilled' && answer.value);
  if (opened.length === 0) return;
  log.info('Synced added directories to active main sessions', {
    chat: chatId.slice(-8),
    directories: directories.length,
    sessions: opened.length,
  });
}
