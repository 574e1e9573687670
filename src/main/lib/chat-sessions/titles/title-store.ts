import { and, eq, isNull } from 'drizzle-orm';
import { compareAndSwapSession } from '#main/lib/data/chats/chat-records.ts';
import { chats, subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { runMetadataWrite } from '#main/lib/data/db/metadata-write.ts';
import { assertSubChatIdentityAccess, identityTransaction } from '#main/lib/data/ownership.ts';

/** The names of a task as somebody has seen them. */
export interface TitleSnapshot {
  chatId: string;
  subChatId: string;
  chatName: string | null;
  subChatName: string | null;
  chatVersion: number;
}

export function captureTitleSnapshot(subChatId: string): TitleSnapshot | undefined {
  assertSubChatIdentityAccess(subChatId);
  return getDatabase()
    .select({
      chatId: chats.id,
      subChatId: subChats.id,
      chatName: chats.name,
      subChatName: subChats.name,
      chatVersion: chats.version,
    })
    .from(subChats)
    .innerJoin(chats, eq(chats.id, subChats.chatId))
    .where(and(eq(subChats.id, subChatId), isNull(chats.deletedAt)))
    .get();
}

/**
 * Names the task if nobody has touched it since, and answers what it looks like then. What a person has
 * named in the meantime stays.
 */
export function writeTitle(seen: TitleSnapshot, title: string): TitleSnapshot | undefined {
  return identityTransaction(() => {
    const { chatId, subChatId, chatVersion } = seen;
    const current = captureTitleSnapshot(subChatId);
    const isSame =
      current?.chatVersion === chatVersion &&
      current.chatName === seen.chatName &&
      current.subChatName === seen.subChatName;
    if (!isSame) return undefined;
    const { version } = compareAndSwapSession({ sessionId: chatId, patch: { name: title } });
    const rename = getDatabase()
      .update(subChats)
      .set({ name: title })
      .where(eq(subChats.id, subChatId));
    runMetadataWrite('subChats', rename);
    return { ...seen, chatName: title, subChatName: title, chatVersion: version };
  });
}
