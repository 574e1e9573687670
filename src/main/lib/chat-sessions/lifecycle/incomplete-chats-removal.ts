import type { AuthManager } from '#main/auth/auth-manager.ts';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ChatDeletion } from './chat-deletion.ts';

interface Deps {
  accounts: Pick<AuthManager, 'onLocalIdentityStatusChanged' | 'getLocalIdentityStatus'>;
  deletion: Pick<ChatDeletion, 'removeIncompleteChats'>;
  log: CategoryLogger;
}

/** Clears up after the last run, for each person once: later, what is half done is still being done. */
export function startIncompleteChatsRemoval({ accounts, deletion, log }: Deps): Dispose {
  const seen = new Set<string>();
  const clearUp = (): void => {
    const { scope } = accounts.getLocalIdentityStatus();
    if (!scope || seen.has(scope.identityKey)) return;
    seen.add(scope.identityKey);
    runWithChatIdentityScope(scope, () => deletion.removeIncompleteChats()).catch(
      (error: unknown) => log.warn('Some chats stay half done', { error: errorMessage(error) }),
    );
  };
  clearUp();
  return accounts.onLocalIdentityStatusChanged(clearUp);
}
