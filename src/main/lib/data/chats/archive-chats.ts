import { and, inArray, isNotNull, isNull, not, type SQL } from 'drizzle-orm';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { WORKSPACE_EVENTS } from '#shared/tracking-events/workspace.ts';
import { type AppDatabase, getDatabase, withDatabase } from '../db/database.ts';
import { allMetadataWrite } from '../db/metadata-write.ts';
import { assertChatIdentitiesAccess, identityTransaction } from '../ownership.ts';
import { assertChatsInMode, compareAndSwapSession } from './chat-records.ts';
import { notifyManagedConversationChanged } from './core/conversation-changes.ts';
import { captureConversationTarget } from './conversation-target.ts';
import { isIncomplete } from './incomplete-chats.ts';
import { usesManagedConversationMetadataRevision } from './managed-conversations.ts';
import type { ChatRow } from './read-chats.ts';
import { chats } from './schema.ts';

const log = createCategoryLogger('Chats');

/** Archives all of the chats or none. Chats that are already archived keep their archive time. */
export function archiveChatsBatch(chatIds: readonly string[]): ChatRow[] {
  return setChatsArchived(chatIds, true);
}

export function restoreChatsBatch(chatIds: readonly string[]): ChatRow[] {
  return setChatsArchived(chatIds, false);
}

/**
 * Archives or restores a chat on behalf of another device. Throws `SESSION_VERSION_CONFLICT` if the chat is not at
 * `expectedVersion`.
 */
export function setSessionArchived(
  change: { sessionId: string; expectedVersion?: number | undefined; archived: boolean },
  database: AppDatabase = getDatabase(),
): { sessionId: string; archived: boolean; version: number } {
  const { sessionId, expectedVersion, archived } = change;
  const patch = { archivedAt: archived ? new Date() : null };
  const { version } = withDatabase(database, () =>
    compareAndSwapSession({
      sessionId,
      ...(expectedVersion !== undefined && { expectedVersion }),
      patch,
    }),
  );
  notifyManagedConversationChanged(sessionId, archived ? 'archived' : 'unarchived');
  return { sessionId, archived, version };
}

/** Moves the chats to the trash. The caller must have stopped their turns; see `ChatDeletion`. */
export function markChatsDeleted(chatIds: readonly string[]): void {
  const deleted = changeSelection(chatIds, () =>
    updateChats(chatIds, { deletedAt: new Date() }, isNull(chats.deletedAt)),
  );
  for (const { id } of deleted) {
    const target = captureConversationTarget(id, { isPermanent: false });
    notifyManagedConversationChanged(id, 'deleted', undefined, target);
  }
}

/** Restores all of the chats from the trash or none, and returns the rows that changed. */
export function restoreDeletedChatsBatch(chatIds: readonly string[]): ChatRow[] {
  if (chatIds.length === 0) return [];
  const restored = changeSelection(chatIds, () => {
    log.info('Restoring chats from trash in batch', { chatIds, count: chatIds.length });
    return takeOutOfTrash(chatIds);
  });
  for (const chat of restored) announceRestored(chat, { source: 'batch' });
  const restoredIds = restored.map(({ id }) => id);
  log.info('Chats batch restored from trash', { chatIds: restoredIds, count: restored.length });
  return restored;
}

function setChatsArchived(chatIds: readonly string[], archived: boolean): ChatRow[] {
  const changedIds = changeSelection(chatIds, () => {
    const ids = readChats(chatIds)
      .filter(({ archivedAt }) => (archivedAt !== null) !== archived)
      .map(({ id }) => id);
    writeArchivedAt(ids, archived ? new Date() : null);
    return ids;
  });
  const type = archived ? 'archived' : 'unarchived';
  for (const id of changedIds) notifyManagedConversationChanged(id, type);
  return readChats(chatIds);
}

function writeArchivedAt(chatIds: readonly string[], archivedAt: Date | null): void {
  const ordinaryIds: string[] = [];
  for (const sessionId of chatIds) {
    if (usesManagedConversationMetadataRevision(sessionId)) {
      compareAndSwapSession({ sessionId, patch: { archivedAt } });
    } else ordinaryIds.push(sessionId);
  }
  if (ordinaryIds.length > 0) updateChats(ordinaryIds, { archivedAt });
}

function takeOutOfTrash(chatIds: readonly string[]): ChatRow[] {
  // An incomplete chat may already have lost its files.
  const isInTrash = and(isNotNull(chats.deletedAt), not(isIncomplete()));
  return updateChats(chatIds, { deletedAt: null, archivedAt: null }, isInTrash);
}

function announceRestored({ id, name }: ChatRow, origin: { source?: 'batch' } = {}): void {
  notifyManagedConversationChanged(id, 'unarchived');
  trackingService.track({
    event_type: WORKSPACE_EVENTS.RESTORED_FROM_TRASH,
    chat_id: id,
    chat_name: name ?? '',
    ...origin,
  });
}

/** Runs `change` in a transaction if every chat belongs to the identity and to the current app mode. */
function changeSelection<Result>(chatIds: readonly string[], change: () => Result): Result {
  return identityTransaction(() => {
    assertChatIdentitiesAccess(chatIds);
    assertChatsInMode(chatIds);
    return change();
  });
}

function updateChats(
  chatIds: readonly string[],
  changes: Partial<ChatRow>,
  condition?: SQL,
): ChatRow[] {
  const statement = getDatabase()
    .update(chats)
    .set(changes)
    .where(and(inArray(chats.id, [...chatIds]), condition))
    .returning();
  return allMetadataWrite(getDatabase(), 'chats', statement);
}

function readChats(chatIds: readonly string[]): ChatRow[] {
  return getDatabase()
    .select()
    .from(chats)
    .where(inArray(chats.id, [...chatIds]))
    .all();
}
