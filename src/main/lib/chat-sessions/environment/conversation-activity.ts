import { readNativeManagement } from '#main/lib/data/chats/managed-conversations.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

type ConversationActivity = { originAppId?: string } & (
  | { status: 'available'; activity: unknown }
  | { status: 'none' }
  | { status: 'unavailable'; error: string }
);

/** Implemented by a feature that owns conversations. */
interface ConversationActivityContribution {
  readMany(chatIds: readonly string[]): ReadonlyMap<string, ConversationActivity>;
  markRead(chatId: string): void;
}

const unavailableWarning = 'Conversation activity contribution is unavailable';

/** Returns what their owners report about the managed chats among the ids. A later owner's answer wins. */
export function readConversationActivityContributions(
  chatIds: readonly string[],
  contributions: readonly ConversationActivityContribution[],
  log: CategoryLogger,
): Map<string, ConversationActivity> {
  const activities = new Map<string, ConversationActivity>();
  const managed = chatIds.filter((chatId) => readNativeManagement(chatId));
  if (managed.length === 0) return activities;
  for (const contribution of contributions) {
    try {
      for (const [chatId, answer] of contribution.readMany(managed)) {
        if (answer.status === 'unavailable') {
          log.warn(unavailableWarning, { chatId, error: answer.error });
        }
        if (answer.status !== 'none' || answer.originAppId) activities.set(chatId, answer);
      }
    } catch (failure) {
      const error = errorMessage(failure);
      log.warn(unavailableWarning, { chatIds: managed, error });
      for (const chatId of managed) activities.set(chatId, { status: 'unavailable', error });
    }
  }
  return activities;
}
