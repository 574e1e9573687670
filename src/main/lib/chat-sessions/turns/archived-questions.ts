import { setImmediate } from 'node:timers/promises';
import { setSessionArchived } from '#main/lib/data/chats/archive-chats.ts';
import { onConversationChanged } from '#main/lib/data/chats/core/conversation-changes.ts';
import { listConversationsOfChats } from '#main/lib/data/chats/delete-chats.ts';
import { getSubChatById } from '#main/lib/data/chats/read-chats.ts';
import type { DefaultRuntimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

interface Deps {
  interactions: Pick<DefaultRuntimeInteractionCoordinator, 'snapshot' | 'onChanged'>;
  stop: (subChatId: string) => Promise<unknown>;
  log: CategoryLogger;
}

/**
 * Keeps questions out of the archive, where nobody would see them: a task that waits for an answer is stopped when it
 * is archived, and one that asks later returns to the task list.
 */
export function watchArchivedQuestions({ interactions, stop, log }: Deps): Dispose {
  const ifAsking = async (subChatId: string, act: (subChatId: string) => unknown) => {
    // By then the archiving is committed, or a rule has answered the question.
    await setImmediate();
    try {
      const pending = interactions.snapshot(subChatId);
      // Others are answered where the turn came from, such as a chat platform.
      if (pending.some(({ answeredBy }) => answeredBy === undefined)) await act(subChatId);
    } catch (error) {
      log.warn('Failed to settle an archived question', { error: errorMessage(error) });
    }
  };
  const subscriptions = [
    onConversationChanged(({ chatId, type }) => {
      if (type !== 'archived') return;
      for (const { id } of listConversationsOfChats([chatId])) void ifAsking(id, stop);
    }),
    interactions.onChanged(({ subChatId }) => void ifAsking(subChatId, restoreArchivedTask)),
  ];
  return () => disposeAll(subscriptions);
}

/** Returns the conversation's task to the task list if it is archived. */
export function restoreArchivedTask(subChatId: string): void {
  const chat = getSubChatById(subChatId)?.chat;
  if (!chat?.archivedAt || chat.deletedAt) return;
  setSessionArchived({ sessionId: chat.id, archived: false });
}
