import { eq } from 'drizzle-orm';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { getDatabase } from '../db/database.ts';
import { runMetadataWrite } from '../db/metadata-write.ts';
import {
  assertChatIdentityAccess,
  assertSubChatIdentityAccess,
  identityTransaction,
} from '../ownership.ts';
import { getChatAdditionalDirectories } from '../workspaces/chat-directories.ts';
import { normalizeDirectory } from '../workspaces/prepare-directories.ts';
import { compareAndSwapSession, markImChatNameLockedByUser } from './chat-records.ts';
import { notifyManagedConversationChanged } from './core/conversation-changes.ts';
import { readNativeManagement } from './managed-conversations.ts';
import {
  getSubChatById,
  parseMessageFeedbacks,
  subChatColumns,
  type SubChatRow,
} from './read-chats.ts';
import { chats, subChats } from './schema.ts';
import { sessionTitleChanges } from './session-changes.ts';

/**
 * Renames a conversation and its task. Returns the conversation's row, or undefined if it does not exist. Any
 * `source` other than "user" marks an automatic title.
 */
export function renameSubChat(
  { id, name, source = 'user' }: { id: string; name: string; source?: string },
  isCustomerProfile = AppProfile.isCustomerProfile,
): SubChatRow | undefined {
  const renamed = identityTransaction(() => {
    const row = updateSubChat(id, { name });
    if (!row) return undefined;
    renameChat(row.chatId, name);
    if (isCustomerProfile && source === 'user') markImChatNameLockedByUser(row.chatId);
    return row;
  });
  if (!renamed) return undefined;
  notifyManagedConversationChanged(renamed.chatId, 'updated', id);
  sessionTitleChanges.emit({ chatId: renamed.chatId, subChatId: id, name });
  return renamed;
}

function renameChat(chatId: string, name: string): void {
  if (readNativeManagement(chatId)?.metadataRevision === false) {
    const rename = getDatabase().update(chats).set({ name, updatedAt: new Date() });
    runMetadataWrite(getDatabase(), 'chats', rename.where(eq(chats.id, chatId)));
  } else compareAndSwapSession({ sessionId: chatId, patch: { name } });
}

/** Stores the user's feedback on an answer and returns the conversation's row. The value "none" removes it. */
export function updateSubChatMessageFeedback(change: {
  subChatId: string;
  messageId: string;
  feedback: string;
}): SubChatRow | undefined {
  const { subChatId, messageId, feedback } = change;
  return identityTransaction(() => {
    const stored = parseMessageFeedbacks(getSubChatById(subChatId));
    const { [messageId]: _before, ...others } = stored;
    const feedbacks = feedback === 'none' ? others : { ...others, [messageId]: feedback };
    const messageFeedbacks = JSON.stringify(feedbacks);
    return updateSubChat(subChatId, { messageFeedbacks, updatedAt: new Date() });
  });
}

/** Updates a conversation of the identity. Returns its row, or undefined if it does not exist. */
export function updateSubChat(
  subChatId: string,
  changes: Partial<SubChatRow>,
): SubChatRow | undefined {
  assertSubChatIdentityAccess(subChatId);
  const byId = eq(subChats.id, subChatId);
  runMetadataWrite(
    getDatabase(),
    'subChats',
    getDatabase().update(subChats).set(changes).where(byId),
  );
  return getDatabase().select(subChatColumns()).from(subChats).where(byId).get();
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
