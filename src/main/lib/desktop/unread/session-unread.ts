import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { notifyManagedConversationChanged } from '#main/lib/data/chats/core/conversation-changes.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { isUnreadPerfFixDisabled } from './perf-fix-gate.ts';
import { type DesktopUnreadChange, onDesktopUnreadChanged } from './unread-changes.ts';
import {
  createDesktopUnreadRepository,
  type DesktopUnreadRepository,
} from './unread-repository.ts';

interface Deps {
  repository: Pick<DesktopUnreadRepository, 'listUnreadChatIds'>;
  onChanged: (listener: (change: DesktopUnreadChange) => void) => Dispose;
  notifyConversationChanged: (chatId: string) => void;
  isCacheDisabled: () => boolean;
}

/** Knows which tasks are unread, and tells the task lists when that changes. */
export class SessionUnread {
  readonly #deps: Deps;
  #stopWatching: Dispose | undefined;
  /** Kept only while the changes are followed. */
  #known: { identityKey: string; chatIds: ReadonlySet<string> } | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Follows the changes of all tasks, whether or not a page shows them, until disposed. */
  watchInBackground(): Dispose {
    this.#stopWatching ??= this.#deps.onChanged(({ chatId, kind }) => {
      if (kind === 'aliases') return;
      this.invalidate();
      this.#deps.notifyConversationChanged(chatId);
    });
    return () => {
      this.#stopWatching?.();
      this.#stopWatching = undefined;
      this.invalidate();
    };
  }

  /** Returns the unread tasks of the running operation's identity. */
  readonly getUnreadChatIds = (): ReadonlySet<string> => {
    const { identityKey } = requireChatIdentityScope();
    if (this.#known?.identityKey === identityKey && !this.#deps.isCacheDisabled()) {
      return this.#known.chatIds;
    }
    const chatIds = new Set(this.#deps.repository.listUnreadChatIds());
    if (this.#stopWatching) this.#known = { identityKey, chatIds };
    return chatIds;
  };

  invalidate(): void {
    this.#known = undefined;
  }
}

let sessionUnread: SessionUnread | undefined;

export function getSessionUnread(): SessionUnread {
  sessionUnread ??= new SessionUnread({
    repository: createDesktopUnreadRepository(),
    onChanged: onDesktopUnreadChanged,
    notifyConversationChanged: (chatId) => notifyManagedConversationChanged(chatId, 'updated'),
    isCacheDisabled: isUnreadPerfFixDisabled,
  });
  return sessionUnread;
}
