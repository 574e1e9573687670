import { and, eq, inArray, isNull, ne } from 'drizzle-orm';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { CodedError } from '#shared/errors.ts';
import type { TaskStatus } from '#shared/messages/message.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { getDatabase, prepared } from '../db/database.ts';
import { runMetadataWrite } from '../db/metadata-write.ts';
import { assertChatIdentityAccess, identityTransaction } from '../ownership.ts';
import { parseExt, updateChatExt } from './ext.ts';
import { recordNativeTaskCompletion } from './native-completions.ts';
import { chats } from './schema.ts';

const log = createCategoryLogger('Chats');

export function updateChatTaskStatus(chatId: string, taskStatus: TaskStatus): void {
  assertChatIdentityAccess(chatId);
  updateChatExt(chatId, (ext) => {
    Object.assign(ext, { taskStatus, taskStatusUpdatedAt: Date.now() });
  });
  if (taskStatus === 'completed') recordNativeTaskCompletion(chatId, Date.now());
}

/** The chat of a messaging channel follows the channel's name only until the user has given it one. */
export function markImChatNameLockedByUser(chatId: string): void {
  const isIm = and(eq(chats.id, chatId), eq(chats.chatType, 'im'));
  const chat = getDatabase().select({ ext: chats.ext }).from(chats).where(isIm).get();
  if (!chat || parseExt(chat.ext).nameLockedByUser === true) return;
  updateChatExt(chatId, (ext) => (ext.nameLockedByUser = true));
}

/** The app mode in which a tool of the agent works, by the conversation that calls it; null when that is gone. */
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
 * Changes a chat that others may change too, for example another device. Fails with
 * "SESSION_VERSION_CONFLICT" when it is no longer the one that the caller has seen.
 */
export function compareAndSwapSession(change: {
  sessionId: string;
  expectedVersion?: number;
  /** An empty one only takes the next version, so that nobody else's change comes between. */
  patch: { name?: string; archivedAt?: Date | null };
}): { version: number } {
  const { sessionId, patch } = change;
  return identityTransaction(() => {
    assertChatIdentityAccess(sessionId);
    const isIt = and(eq(chats.id, sessionId), isNull(chats.deletedAt));
    const chat = getDatabase().select({ version: chats.version }).from(chats).where(isIt).get();
    if (!chat || chat.version !== (change.expectedVersion ?? chat.version)) {
      throw new CodedError('SESSION_VERSION_CONFLICT');
    }
    const version = chat.version + 1;
    const next = { ...patch, version, updatedAt: new Date() };
    runMetadataWrite('chats', getDatabase().update(chats).set(next).where(isIt));
    return { version };
  });
}

/** Whether the task of the conversation was deleted and can still be brought back. */
export function isInTrash(subChatId: string): boolean {
  const row = prepared(
    `SELECT 1 FROM sub_chats JOIN chats ON chats.id = chat_id
     WHERE sub_chats.id = $subChatId AND deleted_at IS NOT NULL`,
  ).get({ subChatId });
  return row !== undefined;
}

/** Fails when one of the chats belongs to another app mode than the active one. */
export function assertChatsInMode(chatIds: readonly string[]): void {
  const foreign = getDatabase()
    .select({ id: chats.id })
    .from(chats)
    .where(
      and(
        inArray(chats.id, [...new Set(chatIds)]),
        ne(chats.sessionNamespace, AppProfile.sessionNamespace),
      ),
    )
    .all();
  if (foreign.length === 0) return;
  throw new CodedError('CHAT_MODE_CONFLICT', {
    details: { kind: 'chat-mode', chatIds: foreign.map(({ id }) => id) },
  });
}
