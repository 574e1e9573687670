import { listConversationsOfChats } from '#main/lib/data/chats/delete-chats.ts';
import { normalizeDirectory } from '#main/lib/data/workspaces/prepare-directories.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { TurnEngines } from '../turns/turn-engine.ts';

const log = createCategoryLogger('ChatDirectories');

/**
 * Gives the chat's running agents access to more directories. Idle conversations receive them with their next
 * turn.
 */
export async function syncAddedDirectoriesToActiveMainSessions(
  chatId: string,
  directories: readonly string[],
  engines: Pick<TurnEngines, 'addDirectories'>,
): Promise<void> {
  const normalized = [...new Set(directories.map((directory) => normalizeDirectory(directory)))];
  if (normalized.length === 0) return;
  const results = await Promise.allSettled(
    listConversationsOfChats([chatId]).map(({ id }) => engines.addDirectories(id, normalized)),
  );
  for (const result of results) {
    if (result.status === 'rejected')
      log.warn('Failed to add directories to a running session', { error: result.reason });
  }
  const accepted = results.filter((result) => result.status === 'fulfilled' && result.value);
  if (accepted.length === 0) return;
  log.info('Synced added directories to active main sessions', {
    chat: chatId.slice(-8),
    directories: normalized.length,
    sessions: accepted.length,
  });
}
