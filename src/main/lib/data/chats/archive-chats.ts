import { and, inArray, isNotNull, isNull } from 'drizzle-orm';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { WORKSPACE_EVENTS } from '#shared/tracking-events/workspace.ts';
import { getDatabase } from '../db/database.ts';
import { allMetadataWrite } from '../db/metadata-write.ts';
import { assertChatIdentitiesAccess, identityTransaction } from '../ownership.ts';
import { assertChatsInMode, compareAndSwapSession } from './chat-records.ts';
import { type ConversationChange, notifyConversationChanged } from './conversation-changes.ts';
import { chats } from './schema.ts';

/** All of them or none. Those that are there already stay as they are. */
export function archiveChatsBatch(chatIds: readonly string[]): void {
  changeChats(chatIds, 'archived', { archivedAt: new Date() }, isNull(chats.archivedAt));
}

export function restoreChatsBatch(chatIds: readonly string[]): void {
  changeChats(chatIds, 'unarchived', { archivedAt: null }, isNotNull(chats.archivedAt));
}

/** For another device of the person, which has seen this version of the chat. */
export function setSessionArchived(change: {
  sessionId: string;
  expectedVersion: number;
  archived: boolean;
}): { sessionId: string; archived: boolean; version: number } {
  const { sessionId, expectedVersion, archived } = change;
  const patch = { archivedAt: archived ? new Date() : null };
  const { version } = compareAndSwapSession({ sessionId, expectedVersion, patch });
  const type = archived ? 'archived' : 'unarchived';
  notifyConversationChanged({ chatId: sessionId, type });
  return { sessionId, archived, version };
}

/** Into the trash. Nothing may run in them any more; see `ChatDeletion`. */
export function markChatsDeleted(chatIds: readonly string[]): void {
  changeChats(chatIds, 'deleted', { deletedAt: new Date() }, isNull(chats.deletedAt));
}

/** Out of the trash, and out of the archive if they had lain there before. */
export function restoreDeletedChatsBatch(chatIds: readonly string[]): void {
  const restored = { deletedAt: null, archivedAt: null };
  for (const chat of changeChats(chatIds, 'unarchived', restored, isNotNull(chats.deletedAt))) {
    trackingService.track({
      event_type: WORKSPACE_EVENTS.RESTORED_FROM_TRASH,
      chat_id: chat.id,
      chat_name: chat.name ?? '',
      source: 'batch',
    });
  }
}

function changeChats(
  chatIds: readonly string[],
  type: ConversationChange['type'],
  changes: Partial<typeof chats.$inferInsert>,
  condition: ReturnType<typeof isNull>,
): (typeof chats.$inferSelect)[] {
  const changed = identityTransaction(() => {
    assertChatIdentitiesAccess(chatIds);
    assertChatsInMode(chatIds);
    const statement = getDatabase()
      .update(chats)
      .set(changes)
      .where(and(inArray(chats.id, [...chatIds]), condition))
      .returning();
    return allMetadataWrite('chats', statement);
  });
  for (const { id: chatId } of changed) notifyConversationChanged({ chatId, type });
  return changed;
}
