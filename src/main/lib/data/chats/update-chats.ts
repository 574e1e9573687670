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
import { notifyConversationChanged } from './conversation-changes.ts';
import { chats, subChats } from './schema.ts';

/** Names a conversation and its task alike. */
export function renameSubChat({ subChatId, name }: { subChatId: string; name: string }): {
  chatId: string;
} {
  const chatId = identityTransaction(() => {
    assertSubChatIdentityAccess(subChatId);
    const isIt = eq(subChats.id, subChatId);
    const rename = getDatabase().update(subChats).set({ name }).where(isIt).returning();
    const renamed = getMetadataWrite('subChats', rename);
    if (!renamed) throw new CodedError('SUB_CHAT_NOT_FOUND');
    compareAndSwapSession({ sessionId: renamed.chatId, patch: { name } });
    markImChatNameLockedByUser(renamed.chatId);
    return renamed.chatId;
  });
  notifyConversationChanged({ chatId, subChatId, type: 'updated' });
  return { chatId };
}

/** What the user thinks of one answer. "none" takes it back. */
export function updateSubChatMessageFeedback(change: {
  subChatId: string;
  messageId: string;
  feedback: string;
}): void {
  const { subChatId, messageId, feedback } = change;
  identityTransaction(() => {
    assertSubChatIdentityAccess(subChatId);
    const isIt = eq(subChats.id, subChatId);
    const { messageFeedbacks } = subChats;
    const row = getDatabase().select({ messageFeedbacks }).from(subChats).where(isIt).get();
    const stored = parseJson(row?.messageFeedbacks ?? '');
    const { [messageId]: _before, ...others } = isRecord(stored) ? stored : {};
    const feedbacks = feedback === 'none' ? others : { ...others, [messageId]: feedback };
    const changes = { messageFeedbacks: JSON.stringify(feedbacks), updatedAt: new Date() };
    runMetadataWrite('subChats', getDatabase().update(subChats).set(changes).where(isIt));
  });
}

/** Opens further directories to the agent of a task. Answers those that it did not have. */
export function addChatDirectories(chatId: string, directories: readonly string[]): string[] {
  const wanted = directories.map((directory) => normalizeDirectory(directory));
  return identityTransaction(() => {
    assertChatIdentityAccess(chatId);
    const known = getChatAdditionalDirectories(chatId) ?? [];
    const added = [...new Set(wanted)].filter((directory) => !known.includes(directory));
    const additionalDirectories = JSON.stringify([...known, ...added]);
    const isIt = eq(chats.id, chatId);
    const statement = getDatabase().update(chats).set({ additionalDirectories }).where(isIt);
    if (added.length > 0) runMetadataWrite('chats', statement);
    return added;
  });
}
