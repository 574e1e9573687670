import { eq } from 'drizzle-orm';
import { chats, subChats } from '../chats/schema.ts';
import { getDatabase } from '../db/database.ts';
import { checkChatIdentityAccess, checkSubChatIdentityAccess } from '../ownership.ts';
import { targetConflict } from './session-draft-error.ts';
import { sessionDraftRepository, type SessionDraftRow } from './session-draft-repository.ts';

/** The reserved ids that the new task must use. */
export type SessionDraftTarget = Pick<SessionDraftRow, 'chatId' | 'subChatId'>;

export interface CreatedChat extends SessionDraftTarget {
  chat: typeof chats.$inferSelect;
}

interface CreatedChatAggregate {
  chat: typeof chats.$inferSelect | undefined;
  subChat: typeof subChats.$inferSelect | undefined;
}

/** Returns a chat and one of its conversations, each if it exists. Throws if another identity owns them. */
function readCreatedChatAggregate(chatId: string, subChatId: string): CreatedChatAggregate {
  return { chat: readChat(chatId), subChat: readSubChat(subChatId) };
}

/** Returns a conversation and its chat, each if it exists. */
export function readCreatedChatAggregateForSubChat(subChatId: string): CreatedChatAggregate {
  const subChat = readSubChat(subChatId);
  return { chat: subChat && readChat(subChat.chatId), subChat };
}

/** Returns whether the draft has become a task. Throws if other records have taken its ids. */
function hasCreatedTarget(draft: SessionDraftRow): boolean {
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

/** Reads a new task back by its ids. Throws `DRAFT_TARGET_CONFLICT` if it does not exist. */
export function readCreatedSessionDraftChat({
  chatId,
  subChatId,
}: SessionDraftTarget): CreatedChat {
  const { chat, subChat } = readCreatedChatAggregate(chatId, subChatId);
  if (!chat || !subChat) throw targetMissing();
  return { chatId, subChatId, chat };
}

/** Returns whether this message created the task. */
export function isAcceptedSessionDraftFirstTurn(
  { chatId, subChatId }: SessionDraftTarget,
  userMessageId: string,
): boolean {
  const draft = sessionDraftRepository.get(subChatId);
  if (draft?.submissionId !== userMessageId || draft.chatId !== chatId) return false;
  return reconcile(draft).status === 'created';
}

/** Repairs the status of a draft whose task was stored just before the application exited. */
export function reconcile(draft: SessionDraftRow): SessionDraftRow {
  const { subChatId, status } = draft;
  if (status === 'draft') return draft;
  const isCreated = hasCreatedTarget(draft);
  if (isCreated === (status === 'created')) return draft;
  if (!isCreated) throw targetMissing();
  sessionDraftRepository.changeStatus(subChatId, [status], 'created');
  return { ...draft, status: 'created' };
}

function targetMissing(): Error {
  return targetConflict('Created session draft target is missing');
}

function readChat(chatId: string): CreatedChatAggregate['chat'] {
  if (!checkChatIdentityAccess(chatId)) return undefined;
  return getDatabase().select().from(chats).where(eq(chats.id, chatId)).get();
}

function readSubChat(subChatId: string): CreatedChatAggregate['subChat'] {
  if (!checkSubChatIdentityAccess(subChatId)) return undefined;
  return getDatabase().select().from(subChats).where(eq(subChats.id, subChatId)).get();
}
