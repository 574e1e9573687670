import { setImmediate } from 'node:timers/promises';
import { eq, inArray } from 'drizzle-orm';
import { getDatabase, prepared } from '../db/database.ts';
import { removeRedundantCopies } from '../db/kept-copies.ts';
import { runMetadataWrite } from '../db/metadata-write.ts';
import { overwriting, writeBackLog } from '../db/overwriting.ts';
import { sessionDrafts } from '../drafts/schema.ts';
import { partsBytesSql, searchableBytesSql } from '../messages/message-content.ts';
import { eraseDeletedTextFromIndex } from '../messages/search-index.ts';
import { assertChatIdentityAccess, identityTransaction } from '../ownership.ts';
import { removeSidebarTaskPermanentlyInTransaction } from '../sidebar/layout-upkeep.ts';
import { withSidebarTaskLayoutTransaction } from '../sidebar/pinned-changes.ts';
import { notifyManagedConversationChanged } from './core/conversation-changes.ts';
import { captureConversationTarget } from './conversation-target.ts';
import { ChatFields } from './core/define-chat-field.ts';
import { asIncomplete } from './incomplete-chats.ts';
import { chats, subChats } from './schema.ts';

const maxBatchMessages = 500;
const maxBatchBytes = 4 * 1024 * 1024;

/** Lists the conversations of the chats with their engine session ids. */
export function listConversationsOfChats(
  chatIds: readonly string[],
): { id: string; sessionId: string | null }[] {
  return getDatabase()
    .select({ id: subChats.id, sessionId: subChats.sessionId })
    .from(subChats)
    .where(inArray(subChats.chatId, [...chatIds]))
    .all();
}

/**
 * Permanently deletes a chat with its conversations, messages and queues. Messages are deleted first, in small
 * batches, so that a long history does not block the main thread. The chat is hidden before `removeFiles` runs,
 * so after a failure or a crash nobody can restore it without its files.
 */
export async function deleteChat(chatId: string, removeFiles?: () => Promise<void>): Promise<void> {
  const byId = eq(chats.id, chatId);
  const target = identityTransaction(() => {
    assertChatIdentityAccess(chatId);
    const captured = captureConversationTarget(chatId, { isPermanent: true });
    const hide = getDatabase()
      .update(chats)
      .set(asIncomplete(new ChatFields(captured.metadata)));
    runMetadataWrite(getDatabase(), 'chats', hide.where(byId));
    return captured;
  });
  await removeFiles?.();
  // On a full disk, this also makes room for the deletion.
  removeRedundantCopies(getDatabase().$client.name);
  while (overwriting(() => identityTransaction(() => deleteSomeMessages(chatId)))) {
    // The log would otherwise take as much space as the whole task.
    writeBackLog();
    await setImmediate();
  }
  eraseDeletedTextFromIndex();
  overwriting(() =>
    withSidebarTaskLayoutTransaction(() => {
      removeSidebarTaskPermanentlyInTransaction(chatId);
      getDatabase().delete(sessionDrafts).where(eq(sessionDrafts.chatId, chatId)).run();
      runMetadataWrite(getDatabase(), 'chats', getDatabase().delete(chats).where(byId));
    }),
  );
  notifyManagedConversationChanged(chatId, 'deleted', undefined, target);
}

/** Deletes one batch of messages. Returns whether there may be more. */
function deleteSomeMessages(chatId: string): boolean {
  assertChatIdentityAccess(chatId);
  const messages = prepared<{ rowId: number; bytes: number }>(
    `SELECT row_id AS rowId, ${partsBytesSql} + ${searchableBytesSql} AS bytes
     FROM messages WHERE sub_chat_id IN (SELECT id FROM sub_chats WHERE chat_id = $chatId)
     LIMIT ${maxBatchMessages}`,
  ).all({ chatId });
  let bytes = 0;
  const batch = messages.filter((message, index) => {
    bytes += message.bytes;
    return index === 0 || bytes <= maxBatchBytes;
  });
  const rowIds = JSON.stringify(batch.map(({ rowId }) => rowId));
  prepared('DELETE FROM messages WHERE row_id IN (SELECT value FROM json_each($rowIds))').run({
    rowIds,
  });
  return batch.length > 0;
}
