import { setImmediate } from 'node:timers/promises';
import { eq, inArray } from 'drizzle-orm';
import { getDatabase, prepared } from '../db/database.ts';
import { runMetadataWrite } from '../db/metadata-write.ts';
import { sessionDrafts } from '../drafts/schema.ts';
import { assertChatIdentityAccess, identityTransaction } from '../ownership.ts';
import { removeSidebarTaskPermanently } from '../sidebar/layout-upkeep.ts';
import { notifyConversationChanged } from './conversation-changes.ts';
import { asIncomplete } from './incomplete-chats.ts';
import { chats, subChats } from './schema.ts';

/** With the engine's session of each, if it has one. */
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
 * Removes the chat with its conversations, their messages and their queues. The messages go first, in steps
 * that nobody notices: there may be a hundred thousand of them.
 */
export async function deleteChat(chatId: string): Promise<void> {
  const isIt = eq(chats.id, chatId);
  identityTransaction(() => {
    assertChatIdentityAccess(chatId);
    runMetadataWrite('chats', getDatabase().update(chats).set(asIncomplete()).where(isIt));
  });
  while (identityTransaction(() => deleteSomeMessages(chatId))) await setImmediate();
  identityTransaction(() => {
    getDatabase().delete(sessionDrafts).where(eq(sessionDrafts.chatId, chatId)).run();
    runMetadataWrite('chats', getDatabase().delete(chats).where(isIt));
    removeSidebarTaskPermanently(chatId);
  });
  notifyConversationChanged({ chatId, type: 'deleted' });
}

/** Answers whether there may be more. */
function deleteSomeMessages(chatId: string): boolean {
  assertChatIdentityAccess(chatId);
  const { changes } = prepared(
    `DELETE FROM messages WHERE row_id IN (SELECT row_id FROM messages
     WHERE sub_chat_id IN (SELECT id FROM sub_chats WHERE chat_id = $chatId) LIMIT 500)`,
  ).run({ chatId });
  return changes > 0;
}
