import { eq } from 'drizzle-orm';
import { getDatabase } from '../db/database.ts';
import type { ConversationTarget } from './core/conversation-changes.ts';
import { chats, subChats } from './schema.ts';

/** Reads what the "deleted" notice of a chat must carry. Call it while the chat's rows still exist. */
export function captureConversationTarget(
  chatId: string,
  { isPermanent }: Pick<ConversationTarget, 'isPermanent'>,
  database = getDatabase(),
): ConversationTarget {
  const chat = database.select({ ext: chats.ext }).from(chats).where(eq(chats.id, chatId)).get();
  const conversations = database
    .select({ id: subChats.id })
    .from(subChats)
    .where(eq(subChats.chatId, chatId))
    .all();
  const subChatIds = conversations.map(({ id }) => id);
  return { subChatIds, metadata: chat?.ext ?? null, isPermanent };
}
