import { captureLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { assertSubChatIdentityAccess, checkChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { CodedError } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';

export interface ChatTarget {
  chatId: string;
  subChatId?: string;
}

/** Returns the identity that is signed in, or undefined if there is none or it is paused. */
export function captureDesktopIdentityScope(): LocalIdentityScope | undefined {
  try {
    return captureLocalIdentityScope();
  } catch {
    return undefined;
  }
}

/** Returns the scope under which the desktop may open the chat. Throws if it is gone or belongs to another identity. */
export function authorizeDesktopChat({ chatId, subChatId }: ChatTarget): LocalIdentityScope {
  const scope = captureLocalIdentityScope();
  if (!checkChatIdentityAccess(chatId, scope)) throw new CodedError('CHAT_NOT_FOUND');
  if (subChatId !== undefined) assertSubChatIdentityAccess(subChatId, scope, chatId);
  return scope;
}
