import type { AuthManager } from '#main/auth/auth-manager.ts';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { listIncompleteChats } from '#main/lib/data/chats/incomplete-chats.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ChatDeletion } from './chat-deletion.ts';

interface Deps {
  accounts: Pick<AuthManager, 'onLocalIdentityStatusChanged' | 'getLocalIdentityStatus'>;
  /** Called only if the identity has such a chat. */
  getDeletion: () => Pick<ChatDeletion, 'removeIncompleteChats'>;
  log: CategoryLogger;
}

/** Removes leftovers of the last run, once per identity. Later, an incomplete chat is still being copied or deleted. */
export function startIncompleteChatsRemoval({ accounts, getDeletion, log }: Deps): Dispose {
  const seen = new Set<string>();
  const removeOnce = (): void => {
    const { scope } = accounts.getLocalIdentityStatus();
    if (!scope || seen.has(scope.identityKey)) return;
    seen.add(scope.identityKey);
    const remove = async (): Promise<void> => {
      if (listIncompleteChats().length > 0) await getDeletion().removeIncompleteChats();
    };
    runWithChatIdentityScope(scope, remove).catch((error: unknown) =>
      log.warn('Failed to remove incomplete chats', { error: errorMessage(error) }),
    );
  };
  removeOnce();
  return accounts.onLocalIdentityStatusChanged(removeOnce);
}
