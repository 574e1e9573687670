import { and, count, eq, isNull, max, ne, or } from 'drizzle-orm';
import { updateChatFields } from '#main/lib/data/chats/core/define-chat-field.ts';
import { chats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { runMetadataWrite } from '#main/lib/data/db/metadata-write.ts';
import { chatIdentityCondition, identityTransaction } from '#main/lib/data/ownership.ts';
import { type ImChatExt, imChatFields } from '../../framework/sessions/im-chat.ts';

const isWecomChat = eq(chats.source, 'wecom');

/** Lists the WeCom users who have chats, with the number of their chats and the time of the latest change. */
export function listWecomContactSummaries() {
  const { wecomAccountId, wecomUserId } = chats;
  return getDatabase()
    .select({
      wecomAccountId,
      wecomUserId,
      chatCount: count().as('chat_count'),
      lastMessageAt: max(chats.updatedAt).as('last_message_at'),
    })
    .from(chats)
    .where(activeWecomChatWhere())
    .groupBy(wecomAccountId, wecomUserId)
    .all();
}

/** Returns whether the user had a chat to archive. */
export function archiveWecomUserChat({
  wecomAccountId,
  fromUser,
}: {
  wecomAccountId: string;
  fromUser: string;
}): boolean {
  return identityTransaction(() => {
    const isOfUser = and(
      activeWecomChatWhere(),
      eq(chats.wecomAccountId, wecomAccountId),
      eq(chats.wecomUserId, fromUser),
    );
    const database = getDatabase();
    const chat = database.select({ id: chats.id }).from(chats).where(isOfUser).get();
    if (!chat) return false;
    const archive = database.update(chats).set({ archivedAt: new Date() });
    runMetadataWrite(database, 'chats', archive.where(eq(chats.id, chat.id)));
    return true;
  });
}

/** Turns the chats of the time before the channels into chats of the channel. Returns how many there were. */
export function migrateLegacyWecomChats(): number {
  return identityTransaction(() => {
    const database = getDatabase();
    const isLegacy = or(isNull(chats.chatType), ne(chats.chatType, 'im'));
    const legacy = database
      .select()
      .from(chats)
      .where(and(isWecomChat, isLegacy, chatIdentityCondition()))
      .all();
    for (const { id, wecomAccountId, wecomUserId } of legacy) {
      const convert = database.update(chats).set({ chatType: 'im' });
      runMetadataWrite(database, 'chats', convert.where(eq(chats.id, id)));
      const conversation: ImChatExt = {
        imConversationId: `${wecomAccountId ?? ''}:${wecomUserId ?? ''}`,
        channelPlatform: 'wecom',
        conversationType: 'direct',
        fromId: wecomUserId ?? '',
        channelData: { accountId: wecomAccountId ?? '' },
      };
      updateChatFields(id, (fields) => fields.setAll(imChatFields, conversation));
    }
    return legacy.length;
  });
}

function activeWecomChatWhere() {
  return and(
    isWecomChat,
    isNull(chats.archivedAt),
    isNull(chats.deletedAt),
    chatIdentityCondition(),
  );
}
