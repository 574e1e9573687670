import { eq } from 'drizzle-orm';
import { chats, subChats } from '../chats/schema.ts';
import { getDatabase } from '../db/database.ts';
import { checkChatIdentityAccess, checkSubChatIdentityAccess } from '../ownership.ts';
import { targetConflict } from './session-draft-error.ts';
import type { SessionDraftRow } from './session-draft-repository.ts';

export interface CreatedChatAggregate {
  chat: typeof chats.$inferSelect | undefined;
  subChat: typeof subChats.$inferSelect | undefined;
}

/** Returns a chat and one of its conversations, each if it exists. Throws if another identity owns them. */
export function readCreatedChatAggregate(chatId: string, subChatId: string): CreatedChatAggregate {
  return { chat: readChat(chatId), subChat: readSubChat(subChatId) };
}

/** Returns a conversation and its chat, each if it exists. */
export function readCreatedChatAggregateForSubChat(subChatId: string): CreatedChatAggregate {
  const subChat = readSubChat(subChatId);
  return { chat: subChat && readChat(subChat.chatId), subChat };
}

/** Returns whether the draft has become a task. Throws if other records have taken its ids. */
export function hasCreatedTarget(draft: SessionDraftRow): boolean {
  const { chat, subChat } = readCreatedChatAggregate(draft.chatId, draft.subChatId);
  if (!chat && !subChat) return false;
  const isTarget =
    chat?.deletedAt === null &&
    chat.chatType === 'task' &&
    chat.sessionNamespace === draft.sessionNamespace &&
    subChat?.chatId === chat.id;
  if (!isTarget) {
    throw targetConflict('Session draft target does not match its reserved aggregate');
  }
  return true;
}

function readChat(chatId: string): CreatedChatAggregate['chat'] {
  if (!checkChatIdentityAccess(chatId)) return undefined;
  return getDatabase().select().from(chats).where(eq(chats.id, chatId)).get();
}

function readSubChat(subChatId: string): CreatedChatAggregate['subChat'] {
  if (!checkSubChatIdentityAccess(subChatId)) return undefined;
  return getDatabase().select().from(subChats).where(eq(subChats.id, subChatId)).get();
}
