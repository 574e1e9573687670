import { eq, inArray } from 'drizzle-orm';
import { getDatabase } from '../db/database.ts';
import { runMetadataWrite } from '../db/metadata-write.ts';
import { sessionDrafts } from '../drafts/schema.ts';
import { assertChatIdentityAccess, identityTransaction } from '../ownership.ts';
import { removeSidebarTaskPermanently } from '../sidebar/layout-upkeep.ts';
import { notifyConversationChanged } from './conversation-changes.ts';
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

/** Removes the chat with its conversations, their messages and their queues. */
export function deleteChatRows(chatId: string): void {
  identityTransaction(() => {
    assertChatIdentityAccess(chatId);
    getDatabase().delete(sessionDrafts).where(eq(sessionDrafts.chatId, chatId)).run();
    runMetadataWrite('chats', getDatabase().delete(chats).where(eq(chats.id, chatId)));
    removeSidebarTaskPermanently(chatId);
  });
  notifyConversationChanged({ chatId, type: 'deleted' });
}
