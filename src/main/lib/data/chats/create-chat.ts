import { getDatabase } from '../db/database.ts';
import { placeCreatedTaskInSidebarInTransaction } from '../sidebar/layout-upkeep.ts';
import { runMetadataWrite } from '../db/metadata-write.ts';
import {
  assertChatIdentityAccess,
  assertChatProjectIdentityAccess,
  identityTransaction,
} from '../ownership.ts';
import { isCronChat } from './core/chat-fields.ts';
import { notifyManagedConversationChanged } from './core/conversation-changes.ts';
import { chats, subChats } from './schema.ts';
import { publishConversationBranchCreated } from './session-changes.ts';
import { getCurrentSessionNamespace, withSessionNamespace } from './core/session-namespace.ts';

interface NewChatAggregate {
  chat: Omit<typeof chats.$inferInsert, 'identityKey'> & { id: string };
  subChat: Omit<typeof subChats.$inferInsert, 'chatId'> & { id: string };
}

/** Creates a chat and its first conversation, by default in the current namespace. */
export function createChatAggregate({ chat, subChat }: NewChatAggregate): void {
  identityTransaction(({ identityKey }) => {
    assertChatProjectIdentityAccess(chat.localProjectId);
    const { sessionNamespace = getCurrentSessionNamespace() } = chat;
    const owner = { identityKey, sessionNamespace };
    runMetadataWrite(
      getDatabase(),
      'chats',
      getDatabase()
        .insert(chats)
        .values({ ...chat, ...owner }),
    );
    const conversation = { ...subChat, chatId: chat.id };
    runMetadataWrite(
      getDatabase(),
      'subChats',
      getDatabase().insert(subChats).values(conversation),
    );
    // The sidebar lists scheduled runs under their task, and channels' chats apart. Neither has a position of its own.
    if (!isCronChat.read(chat) && chat.chatType !== 'im') {
      const task = { taskId: chat.id, localProjectId: chat.localProjectId ?? null };
      withSessionNamespace(sessionNamespace, () => placeCreatedTaskInSidebarInTransaction(task));
    }
  });
}

/** Adds a conversation to an existing chat. What `alsoWrite` writes is committed with it. */
export function createSubChatRecord(
  subChat: typeof subChats.$inferInsert & { id: string },
  alsoWrite?: () => void,
): void {
  identityTransaction(() => {
    assertChatIdentityAccess(subChat.chatId);
    runMetadataWrite(getDatabase(), 'subChats', getDatabase().insert(subChats).values(subChat));
    alsoWrite?.();
  });
  notifyManagedConversationChanged(subChat.chatId, 'updated', subChat.id);
  publishConversationBranchCreated(subChat.chatId);
}
