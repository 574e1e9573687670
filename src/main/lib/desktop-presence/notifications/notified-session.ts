import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { agentExecutionOwner } from '#main/lib/data/chats/core/chat-fields.ts';
import { prepared } from '#main/lib/data/db/database.ts';
import { assertSubChatIdentityAccess, checkChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { CodedError } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';

export interface NotifiedSession {
  chatId: string;
  /** The conversation that was used last. */
  subChatId?: string;
  identityScope: LocalIdentityScope;
}

interface Deps {
  captureScope: () => LocalIdentityScope;
  /** Finds the task of a session that this computer has published. */
  findMappedChatId: (sessionId: string) => string | undefined;
  /** Finds the task of a session in the list of the user's other devices. */
  findMetadataChatId: (sessionId: string) => string | undefined;
}

/** Returns the task that a click on a session's notification opens. Throws `NOT_FOUND` if it is gone. */
export function resolveDesktopNotificationSession(
  sessionId: string,
  { captureScope, findMappedChatId, findMetadataChatId }: Deps,
): NotifiedSession {
  const identityScope = captureScope();
  const chatId = findMappedChatId(sessionId) ?? findMetadataChatId(sessionId);
  if (chatId === undefined || !checkChatIdentityAccess(chatId, identityScope)) throw notFound();
  const chat = prepared<{ ext: string | null; deletedAt: number | null }>(
    'SELECT ext, deleted_at AS deletedAt FROM chats WHERE id = $chatId',
  ).get({ chatId });
  // An application's own session is not a task of the desktop.
  const isForeign = agentExecutionOwner.read(chat) !== undefined;
  if (!chat || chat.deletedAt !== null || isForeign) throw notFound();
  const subChat = prepared<{ id: string }>(
    'SELECT id FROM sub_chats WHERE chat_id = $chatId ORDER BY updated_at DESC, id DESC LIMIT 1',
  ).get({ chatId });
  if (subChat) assertSubChatIdentityAccess(subChat.id, identityScope, chatId);
  assertLocalIdentityScope(identityScope);
  return { chatId, ...(subChat && { subChatId: subChat.id }), identityScope };
}

function notFound(): CodedError {
  return new CodedError('NOT_FOUND');
}
