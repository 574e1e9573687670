import { and, eq, isNull } from 'drizzle-orm';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { createRecordId } from '../db/columns.ts';
import { getDatabase } from '../db/database.ts';
import { placeCreatedTaskInSidebar } from '../sidebar/layout-upkeep.ts';
import { runMetadataWrite } from '../db/metadata-write.ts';
import {
  assertChatIdentityAccess,
  assertChatProjectIdentityAccess,
  chatIdentityCondition,
  identityTransaction,
} from '../ownership.ts';
import { notifyConversationChanged } from './conversation-changes.ts';
import { parseExt } from './ext.ts';
import { chats, subChats } from './schema.ts';

interface NewChatAggregate {
  chat: Omit<typeof chats.$inferInsert, 'identityKey' | 'sessionNamespace'> & { id: string };
  subChat: Omit<typeof subChats.$inferInsert, 'chatId'> & { id: string };
}

/** Stores a chat together with its first conversation, in the active app mode. */
export function createChatAggregate({ chat, subChat }: NewChatAggregate): void {
  identityTransaction(({ identityKey }) => {
    assertChatProjectIdentityAccess(chat.localProjectId);
    const owner = { identityKey, sessionNamespace: AppProfile.sessionNamespace };
    runMetadataWrite(
      'chats',
      getDatabase()
        .insert(chats)
        .values({ ...chat, ...owner }),
    );
    const conversation = { ...subChat, chatId: chat.id };
    runMetadataWrite('subChats', getDatabase().insert(subChats).values(conversation));
    // The run of a scheduled task stands with the others.
    const { isCronChat } = parseExt(chat.ext);
    if (!isCronChat) placeCreatedTaskInSidebar(chat.id, chat.localProjectId ?? null);
  });
}

/** A further conversation of a chat. */
export function createSubChatRecord(subChat: typeof subChats.$inferInsert & { id: string }): void {
  identityTransaction(() => {
    assertChatIdentityAccess(subChat.chatId);
    runMetadataWrite('subChats', getDatabase().insert(subChats).values(subChat));
  });
  notifyConversationChanged({ chatId: subChat.chatId, subChatId: subChat.id, type: 'updated' });
}

/** The chat for what belongs to a directory and to no task there. Answers its id. */
export function getOrCreateDefaultChat(projectId: string): string {
  return identityTransaction(() => {
    const known = getDatabase()
      .select({ id: chats.id })
      .from(chats)
      .where(
        and(
          chatIdentityCondition(),
          eq(chats.projectId, projectId),
          eq(chats.sessionNamespace, AppProfile.sessionNamespace),
          isNull(chats.archivedAt),
          isNull(chats.deletedAt),
        ),
      )
      .get();
    if (known) return known.id;
    const id = createRecordId();
    const chat = { id, projectId, name: 'Default Chat' };
    createChatAggregate({ chat, subChat: { id: createRecordId() } });
    return id;
  });
}
