import { captureLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { assertSubChatIdentityAccess, checkChatIdentityAccess } from '#main/lib/data/ownership.ts';
import type { AuthManager } from '#main/auth/auth-manager.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { CodedError } from '#shared/errors.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';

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

/**
 * Calls the listener when another identity becomes active or the current one ends. An identity that is only paused stays
 * the same: its pages keep their state and do not report it again.
 */
export function onDesktopIdentityChanged(
  listener: () => void,
  accounts: Pick<AuthManager, 'getLocalIdentityStatus' | 'onLocalIdentityStatusChanged'>,
): Dispose {
  const read = (): LocalIdentityScope | undefined => {
    const { scope, pausedScope } = accounts.getLocalIdentityStatus();
    return scope ?? pausedScope;
  };
  let known = read();
  return accounts.onLocalIdentityStatusChanged(() => {
    const scope = read();
    const isSame = scope && known ? isSameIdentityScope(scope, known) : scope === known;
    known = scope;
    if (!isSame) listener();
  });
}
