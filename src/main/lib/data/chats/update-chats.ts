import { eq } from 'drizzle-orm';
import { CodedError } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { getDatabase } from '../db/database.ts';
import { getMetadataWrite, runMetadataWrite } from '../db/metadata-write.ts';
import {
  assertChatIdentityAccess,
  assertSubChatIdentityAccess,
  identityTransaction,
} from '../ownership.ts';
import { getChatAdditionalDirectories } from '../workspaces/chat-directories.ts';
import { normalizeDirectory } from '../workspaces/prepare-directories.ts';
import { compareAndSwapSession, markImChatNameLockedByUser } from './chat-records.ts';
import { notifyManagedConversationChanged } from './conversation-changes.ts';
import { chats, subChats } from './schema.ts';

/** Renames a conversation and its task. */
export function renameSubChat({ subChatId, name }: { subChatId: string; name: string }): {
  chatId: string;
} {
  const chatId = identityTransaction(() => {
    assertSubChatIdentityAccess(subChatId);
    const byId = eq(subChats.id, subChatId);
    const rename = getDatabase().update(subChats).set({ name }).where(byId).returning();
    const renamed = getMetadataWrite(getDatabase(), 'subChats', rename);
    if (!renamed) throw new CodedError('SUB_CHAT_NOT_FOUND');
    compareAndSwapSession({ sessionId: renamed.chatId, patch: { name } });
    markImChatNameLockedByUser(renamed.chatId);
    return renamed.chatId;
  });
  notifyManagedConversationChanged(chatId, 'updated', subChatId);
  return { chatId };
}

/** Stores the user's feedback on an answer. The value "none" removes it. */
export function updateSubChatMessageFeedback(change: {
  subChatId: string;
  messageId: string;
  feedback: string;
}): void {
  const { subChatId, messageId, feedback } = change;
  identityTransaction(() => {
    assertSubChatIdentityAccess(subChatId);
    const byId = eq(subChats.id, subChatId);
    const { messageFeedbacks } = subChats;
    const row = getDatabase().select({ messageFeedbacks }).from(subChats).where(byId).get();
    const stored = parseJson(row?.messageFeedbacks ?? '');
    const { [messageId]: _before, ...others } = isRecord(stored) ? stored : {};
    const feedbacks = feedback === 'none' ? others : { ...others, [messageId]: feedback };
    const changes = { messageFeedbacks: JSON.stringify(feedbacks), updatedAt: new Date() };
    runMetadataWrite(
      getDatabase(),
      'subChats',
      getDatabase().update(subChats).set(changes).where(byId),
    );
  });
}

/** Gives the task's agent access to more directories. Returns the ones that were new. */
export function addChatDirectories(chatId: string, directories: readonly string[]): string[] {
  const normalized = directories.map((directory) => normalizeDirectory(directory));
  return identityTransaction(() => {
    assertChatIdentityAccess(chatId);
    const known = getChatAdditionalDirectories(chatId) ?? [];
    const added = [...new Set(normalized)].filter((directory) => !known.includes(directory));
    const additionalDirectories = JSON.stringify([...known, ...added]);
    const byId = eq(chats.id, chatId);
    const statement = getDatabase().update(chats).set({ additionalDirectories }).where(byId);
    if (added.length > 0) runMetadataWrite(getDatabase(), 'chats', statement);
    return added;
  });
}
