import { and, inArray, isNotNull, isNull } from 'drizzle-orm';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { WORKSPACE_EVENTS } from '#shared/tracking-events/workspace.ts';
import { getDatabase } from '../db/database.ts';
import { allMetadataWrite } from '../db/metadata-write.ts';
import { assertChatIdentitiesAccess, identityTransaction } from '../ownership.ts';
import { assertChatsInMode, compareAndSwapSession } from './chat-records.ts';
import {
  type ConversationChangeType,
  notifyManagedConversationChanged,
} from './conversation-changes.ts';
import { captureConversationTarget } from './conversation-target.ts';
import { chats } from './schema.ts';

/** Archives all of the chats or none. Chats that are already archived keep their archive time. */
export function archiveChatsBatch(chatIds: readonly string[]): void {
  changeChats(chatIds, 'archived', { archivedAt: new Date() }, isNull(chats.archivedAt));
}

export function restoreChatsBatch(chatIds: readonly string[]): void {
  changeChats(chatIds, 'unarchived', { archivedAt: null }, isNotNull(chats.archivedAt));
}

/** Archives or restores a chat on behalf of another device. Throws if the chat is not at `expectedVersion`. */
export function setSessionArchived(change: {
  sessionId: string;
  expectedVersion: number;
  archived: boolean;
}): { sessionId: string; archived: boolean; version: number } {
  const { sessionId, expectedVersion, archived } = change;
  const patch = { archivedAt: archived ? new Date() : null };
  const { version } = compareAndSwapSession({ sessionId, expectedVersion, patch });
  const type = archived ? 'archived' : 'unarchived';
  notifyManagedConversationChanged(sessionId, type);
  return { sessionId, archived, version };
}

/** Moves the chats to the trash. The caller must have stopped their turns; see `ChatDeletion`. */
export function markChatsDeleted(chatIds: readonly string[]): void {
  changeChats(chatIds, 'deleted', { deletedAt: new Date() }, isNull(chats.deletedAt));
}

/** Restores the chats from the trash, and also from the archive. */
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
  type: ConversationChangeType,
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
    return allMetadataWrite(getDatabase(), 'chats', statement);
  });
  for (const { id } of changed) {
    const target =
      type === 'deleted' ? captureConversationTarget(id, { isPermanent: false }) : undefined;
    notifyManagedConversationChanged(id, type, undefined, target);
  }
  return changed;
}
