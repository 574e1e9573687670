import { and, eq, inArray, isNull, ne } from 'drizzle-orm';
import * as z from 'zod';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { CodedError } from '#shared/errors.ts';
import type { TaskStatus } from '#shared/messages/message.ts';
import { getDatabase, prepared } from '../db/database.ts';
import { runMetadataWrite } from '../db/metadata-write.ts';
import { assertChatIdentityAccess, identityTransaction } from '../ownership.ts';
import { recordTaskProjectActivity } from '../projects/project-activity.ts';
import { channelFields, statusFields } from './core/chat-fields.ts';
import { defineSubChatField, updateChatFields } from './core/define-chat-field.ts';
import { chats } from './schema.ts';
import { getCurrentSessionNamespace } from './core/session-namespace.ts';

const log = createCategoryLogger('Chats');

/** The path of the file in which the conversation's agent keeps its session memory. */
export const sessionMemoryPath = defineSubChatField({
  name: 'sessionMemoryPath',
  schema: z.string(),
  sync: false,
});

export function updateChatTaskStatus(chatId: string, taskStatus: TaskStatus): void {
  assertChatIdentityAccess(chatId);
  const status = { taskStatus, taskStatusUpdatedAt: Date.now() };
  updateChatFields(chatId, (fields) => fields.setAll(statusFields, status));
}

/** Records that the user renamed a messaging channel's chat, so that it no longer follows the channel's name. */
export function markImChatNameLockedByUser(chatId: string): void {
  const isIm = and(eq(chats.id, chatId), eq(chats.chatType, 'im'));
  const chat = getDatabase().select({ ext: chats.ext }).from(chats).where(isIm).get();
  if (chat) channelFields.nameLockedByUser.write(chatId, true);
}

/** Returns the namespace of the chat from which a tool is called, or null if that chat is missing or deleted. */
export function resolveCallerSessionNamespace(
  sourceChatId?: string,
  subChatId?: string,
): string | null {
  const caller = prepared<{ sessionNamespace: string }>(
    `SELECT session_namespace AS sessionNamespace FROM chats WHERE deleted_at IS NULL AND session_namespace <> ''
     AND id = coalesce((SELECT chat_id FROM sub_chats WHERE id = $subChatId), $sourceChatId)`,
  ).get({ sourceChatId: sourceChatId ?? null, subChatId: subChatId ?? null });
  if (caller) return caller.sessionNamespace;
  log.warn('Tool caller session context unavailable', { sourceChatId, subChatId });
  return null;
}

/**
 * Updates a chat and increments its version. Throws `SESSION_VERSION_CONFLICT` if the chat is deleted or not at
 * `expectedVersion`.
 */
export function compareAndSwapSession(change: {
  sessionId: string;
  expectedVersion?: number;
  /** An empty patch only increments the version, which fences off concurrent changes. */
  patch: { name?: string; archivedAt?: Date | null };
}): { version: number } {
  const { sessionId, patch } = change;
  return identityTransaction(() => {
    assertChatIdentityAccess(sessionId);
    const byId = and(eq(chats.id, sessionId), isNull(chats.deletedAt));
    const chat = getDatabase().select().from(chats).where(byId).get();
    if (!chat || chat.version !== (change.expectedVersion ?? chat.version)) {
      throw new CodedError('SESSION_VERSION_CONFLICT');
    }
    const version = chat.version + 1;
    const next = { ...patch, version, updatedAt: new Date() };
    runMetadataWrite(getDatabase(), 'chats', getDatabase().update(chats).set(next).where(byId));
    if (patch.name !== undefined && patch.name !== chat.name) {
      const { archivedAt = chat.archivedAt } = patch;
      recordTaskProjectActivity({ ...chat, archivedAt });
    }
    return { version };
  });
}

/** Returns whether the conversation's chat is in the trash. */
export function isInTrash(subChatId: string): boolean {
  const row = prepared(
    `SELECT 1 FROM sub_chats JOIN chats ON chats.id = chat_id
     WHERE sub_chats.id = $subChatId AND deleted_at IS NOT NULL`,
  ).get({ subChatId });
  return row !== undefined;
}

/** Throws `CHAT_MODE_CONFLICT` if any of the chats belongs to another namespace than the current one. */
export function assertChatsInMode(chatIds: readonly string[]): void {
  const foreign = getDatabase()
    .select({ id: chats.id })
    .from(chats)
    .where(
      and(
        inArray(chats.id, [...new Set(chatIds)]),
        ne(chats.sessionNamespace, getCurrentSessionNamespace()),
      ),
    )
    .all();
  if (foreign.length > 0) throw modeConflict(foreign.map(({ id }) => id));
}

/** Throws `CHAT_MODE_CONFLICT` if the chat belongs to another namespace than the current one. */
export function assertChatInCurrentMode(chat: { id: string; sessionNamespace: string }): void {
  if (chat.sessionNamespace !== getCurrentSessionNamespace()) throw modeConflict([chat.id]);
}

function modeConflict(chatIds: string[]): CodedError {
  return new CodedError('CHAT_MODE_CONFLICT', { details: { kind: 'chat-mode', chatIds } });
}
