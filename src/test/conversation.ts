import { createRecordId } from '#main/lib/data/db/columns.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { chats, subChats } from '#main/lib/data/chats/schema.ts';
import { testIdentityScope } from './identity.ts';

/** Creates a chat with one empty conversation for the signed-in identity. */
export function createTestConversation(
  options: Partial<typeof chats.$inferInsert> & { owner?: string } = {},
): { chatId: string; subChatId: string } {
  const { owner, ...chat } = options;
  const { identityKey } = testIdentityScope(owner);
  const chatId = chat.id ?? createRecordId();
  const subChatId = createRecordId();
  getDatabase()
    .insert(chats)
    .values({ identityKey, ...chat, id: chatId })
    .run();
  getDatabase().insert(subChats).values({ id: subChatId, chatId }).run();
  return { chatId, subChatId };
}
