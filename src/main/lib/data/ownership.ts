import { eq, type SQL } from 'drizzle-orm';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { assertLocalIdentityScope, getChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { chats } from './chats/schema.ts';
import { prepared, writeTransaction } from './db/database.ts';

// Each row belongs to one identity. Repository functions call these checks before they read or write a row. The
// scope defaults to that of the running operation. The caller decides what a missing row means.

/** Returns whether the chat exists. Throws if it belongs to another identity. */
export function checkChatIdentityAccess(chatId: string, scope = getChatIdentityScope()): boolean {
  assertLocalIdentityScope(scope);
  const chat = prepared<{ owner: string | null }>(
    'SELECT identity_key AS owner FROM chats WHERE id = $chatId',
  ).get({ chatId });
  if (!chat) return false;
  assertOwner(chat.owner === scope.identityKey);
  return true;
}

export function assertChatIdentityAccess(chatId: string, scope?: LocalIdentityScope): void {
  checkChatIdentityAccess(chatId, scope);
}

/** Throws unless all the chats exist and belong to the identity. */
export function assertChatIdentitiesAccess(
  chatIds: readonly string[],
  scope = getChatIdentityScope(),
): void {
  assertLocalIdentityScope(scope);
  const { foreign } = prepared<{ foreign: number }>(
    `SELECT count(*) AS "foreign" FROM json_each($chatIds) AS asked
     LEFT JOIN chats ON chats.id = asked.value WHERE chats.identity_key IS NOT $owner`,
  ).get({ chatIds: JSON.stringify(chatIds), owner: scope.identityKey })!;
  assertOwner(foreign === 0);
}

/**
 * Returns whether the sub-chat exists. Throws if it belongs to another identity, or to a chat other than
 * `chatId`.
 */
export function checkSubChatIdentityAccess(
  subChatId: string,
  scope = getChatIdentityScope(),
  chatId?: string,
): boolean {
  assertLocalIdentityScope(scope);
  const subChat = prepared<{ chatId: string; owner: string | null }>(
    `SELECT chat_id AS chatId, identity_key AS owner
     FROM sub_chats JOIN chats ON chats.id = chat_id WHERE sub_chats.id = $subChatId`,
  ).get({ subChatId });
  if (!subChat) return false;
  assertOwner(subChat.owner === scope.identityKey && subChat.chatId === (chatId ?? subChat.chatId));
  return true;
}

export function assertSubChatIdentityAccess(
  subChatId: string,
  scope?: LocalIdentityScope,
  chatId?: string,
): void {
  checkSubChatIdentityAccess(subChatId, scope, chatId);
}

/** Throws unless the local project exists and belongs to the identity. Passing no project is allowed. */
export function assertChatProjectIdentityAccess(
  localProjectId: string | null | undefined,
  scope = getChatIdentityScope(),
): void {
  assertLocalIdentityScope(scope);
  if (!localProjectId) return;
  const project = prepared<{ owner: string | null }>(
    'SELECT identity_key AS owner FROM local_projects WHERE id = $id AND deleted_at IS NULL',
  ).get({ id: localProjectId });
  assertOwner(project?.owner === scope.identityKey);
}

/** Throws unless the scheduled task exists and belongs to the identity. */
export function assertCronTaskIdentityAccess(taskId: string, scope = getChatIdentityScope()): void {
  assertLocalIdentityScope(scope);
  const task = prepared<{ owner: string | null }>(
    'SELECT identity_key AS owner FROM scheduled_tasks WHERE id = $taskId AND deleted_at IS NULL',
  ).get({ taskId });
  assertOwner(task?.owner === scope.identityKey);
}

/** Limits a query to the chats of the running operation's identity. */
export function chatIdentityCondition(scope = getChatIdentityScope()): SQL {
  assertLocalIdentityScope(scope);
  return eq(chats.identityKey, scope.identityKey);
}

/** Runs `work` in a write transaction. Throws if the running operation's identity is no longer the active one. */
export function identityTransaction<Result>(work: (scope: LocalIdentityScope) => Result): Result {
  const scope = getChatIdentityScope();
  assertLocalIdentityScope(scope);
  // One check is enough: `work` is synchronous, so the identity cannot change while it runs.
  return writeTransaction(() => work(scope));
}

function assertOwner(isOwner: boolean): void {
  if (!isOwner) throw new LocalIdentityError('IDENTITY_OWNER_MISMATCH');
}
