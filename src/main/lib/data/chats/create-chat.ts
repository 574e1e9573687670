import { and, eq, isNull } from 'drizzle-orm';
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
import { nativeChatCondition } from './chat-conditions.ts';
import { notifyManagedConversationChanged } from './conversation-changes.ts';
import { parseExt } from './ext.ts';
import { chats, subChats } from './schema.ts';
import { getCurrentSessionNamespace } from './session-namespace.ts';

interface NewChatAggregate {
  chat: Omit<typeof chats.$inferInsert, 'identityKey' | 'sessionNamespace'> & { id: string };
  subChat: Omit<typeof subChats.$inferInsert, 'chatId'> & { id: string };
}

/** Creates a chat and its first conversation in the current namespace. */
export function createChatAggregate({ chat, subChat }: NewChatAggregate): void {
  identityTransaction(({ identityKey }) => {
    assertChatProjectIdentityAccess(chat.localProjectId);
    const owner = { identityKey, sessionNamespace: getCurrentSessionNamespace() };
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
    // The sidebar lists the runs of a scheduled task under that task, so a run needs no position of its own.
    const { isCronChat } = parseExt(chat.ext);
    if (!isCronChat) placeCreatedTaskInSidebar(chat.id, chat.localProjectId ?? null);
  });
}

/** Adds a conversation to an existing chat. */
export function createSubChatRecord(subChat: typeof subChats.$inferInsert & { id: string }): void {
  identityTransaction(() => {
    assertChatIdentityAccess(subChat.chatId);
    runMetadataWrite(getDatabase(), 'subChats', getDatabase().insert(subChats).values(subChat));
  });
  notifyManagedConversationChanged(subChat.chatId, 'updated', subChat.id);
}

/** Returns the id of an active chat of the workspace project, creating one if there is none. */
export function getOrCreateDefaultChat(projectId: string): string {
  return identityTransaction(() => {
    const known = getDatabase()
      .select({ id: chats.id })
      .from(chats)
      .where(
        and(
          chatIdentityCondition(),
          nativeChatCondition(chats.ext),
          eq(chats.projectId, projectId),
          eq(chats.sessionNamespace, getCurrentSessionNamespace()),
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
