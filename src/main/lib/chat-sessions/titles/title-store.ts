import { and, eq, isNull } from 'drizzle-orm';
import { compareAndSwapSession } from '#main/lib/data/chats/chat-records.ts';
import { chats, subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { runMetadataWrite } from '#main/lib/data/db/metadata-write.ts';
import { assertSubChatIdentityAccess, identityTransaction } from '#main/lib/data/ownership.ts';

/** The names of a task and its conversation at one moment. */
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

export function isSameSnapshot(one: TitleSnapshot, other: TitleSnapshot): boolean {
  return (
    one.chatId === other.chatId &&
    one.subChatId === other.subChatId &&
    one.chatName === other.chatName &&
    one.subChatName === other.subChatName &&
    one.chatVersion === other.chatVersion
  );
}

/** Writes the title if `seen` is still current, and returns the new snapshot. Otherwise it returns undefined. */
export function writeTitle(seen: TitleSnapshot, title: string): TitleSnapshot | undefined {
  return identityTransaction(() => {
    const { chatId, subChatId } = seen;
    const current = captureTitleSnapshot(subChatId);
    if (!current || !isSameSnapshot(seen, current)) return undefined;
    const { version } = compareAndSwapSession({ sessionId: chatId, patch: { name: title } });
    const rename = getDatabase()
      .update(subChats)
      .set({ name: title })
      .where(eq(subChats.id, subChatId));
    runMetadataWrite(getDatabase(), 'subChats', rename);
    return { ...seen, chatName: title, subChatName: title, chatVersion: version };
  });
}
