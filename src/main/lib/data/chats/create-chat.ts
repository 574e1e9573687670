import { AppProfile } from '#shared/profile/app-profile.ts';
import { getDatabase } from '../db/database.ts';
import { placeCreatedTaskInSidebar } from '../sidebar/layout-upkeep.ts';
import { runMetadataWrite } from '../db/metadata-write.ts';
import { assertChatProjectIdentityAccess, identityTransaction } from '../ownership.ts';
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
    placeCreatedTaskInSidebar(chat.id, chat.localProjectId ?? null);
  });
}
