import { eq, type SQL } from 'drizzle-orm';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { assertLocalIdentityScope, getChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { chats } from './chats/schema.ts';
import { prepared, writeTransaction } from './db/database.ts';

// Each row belongs to one identity. These checks come before every read and write of one; without a scope
// given they take that of the running operation. Where a row is missing, the caller says what that means.

/** Whether there is such a chat. Fails when it belongs to somebody else. */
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

/** For a whole selection: a chat that is missing fails like one of somebody else. */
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

/** Whether there is such a sub-chat. Fails when it belongs to somebody else, or not to the given chat. */
export function checkSubChatIdentityAccess(
  subChatId: string,
  chatId?: string,
  scope = getChatIdentityScope(),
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
  chatId?: string,
  scope?: LocalIdentityScope,
): void {
  checkSubChatIdentityAccess(subChatId, chatId, scope);
}

/** Whether a chat may be put into the local project; none is always fine. */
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

/** Limits a query to the chats of the running operation's identity. */
export function chatIdentityCondition(scope = getChatIdentityScope()): SQL {
  assertLocalIdentityScope(scope);
  return eq(chats.identityKey, scope.identityKey);
}

/** One transaction of the running operation, which must still act for the current identity. */
export function identityTransaction<Result>(work: (scope: LocalIdentityScope) => Result): Result {
  const scope = getChatIdentityScope();
  assertLocalIdentityScope(scope);
  // Nobody can sign out before the work ends, since it cannot wait.
  return writeTransaction(() => work(scope));
}

function assertOwner(isOwner: boolean): void {
  if (!isOwner) throw new LocalIdentityError('IDENTITY_OWNER_MISMATCH');
}
