import { and, eq, inArray, isNull, ne } from 'drizzle-orm';
import { CodedError } from '#shared/errors.ts';
import type { TaskStatus } from '#shared/messages/message.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { getDatabase, prepared } from '../db/database.ts';
import { runMetadataWrite } from '../db/metadata-write.ts';
import { assertChatIdentityAccess, identityTransaction } from '../ownership.ts';
import { updateChatExt } from './ext.ts';
import { chats } from './schema.ts';

export function updateChatTaskStatus(chatId: string, taskStatus: TaskStatus): void {
  assertChatIdentityAccess(chatId);
  updateChatExt(chatId, (ext) => {
    Object.assign(ext, { taskStatus, taskStatusUpdatedAt: Date.now() });
  });
}

/**
 * Changes a chat that others may change too, for example another device. Fails with
 * "SESSION_VERSION_CONFLICT" when it is no longer the one that the caller has seen.
 */
export function compareAndSwapSession(change: {
  sessionId: string;
  expectedVersion?: number;
  /** An empty one only takes the next version, so that nobody else's change comes between. */
  patch: { name?: string };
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
