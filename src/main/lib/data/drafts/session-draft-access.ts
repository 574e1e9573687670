import { getCurrentSessionNamespace } from '../chats/core/session-namespace.ts';
import { reconcile } from './created-chat.ts';
import type { DraftLeases, DraftWindow } from './draft-leases.ts';
import { draftInactive, windowMismatch } from './session-draft-error.ts';
import { sessionDraftRepository, type SessionDraftRow } from './session-draft-repository.ts';

interface Deps {
  leases: DraftLeases;
  /** Returns whether this process is creating the draft's task right now. */
  isCreating: (subChatId: string) => boolean;
}

interface AccessOptions {
  allowCreating?: boolean;
  allowDiscarding?: boolean;
}

/** Decides whether a window may use a draft, or the things that are gathered for it. */
export class SessionDraftAccess {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the reconciled draft and binds it to the window. Returns undefined if no draft has that id. */
  assertSessionDraftAccess(
    subChatId: string,
    window: DraftWindow,
    { allowCreating = false, allowDiscarding = false }: AccessOptions = {},
  ): SessionDraftRow | undefined {
    const { leases, isCreating } = this.#deps;
    const stored = sessionDraftRepository.get(subChatId);
    if (!stored) return undefined;
    if (stored.sessionNamespace !== getCurrentSessionNamespace()) throw draftInactive();
    if (stored.status !== 'created' && stored.windowStorageId !== window.storageId) {
      throw windowMismatch('Session draft belongs to another window storage partition');
    }
    const draft = isCreating(subChatId) ? stored : reconcile(stored);
    if (draft.status === 'creating' && !allowCreating) throw draftInactive();
    if (draft.status === 'discarding' && !allowDiscarding) throw draftInactive();
    if (draft.status === 'created') leases.revoke(subChatId);
    // Taking the lease from a running creation would lose the message that it is storing.
    else if (!isCreating(subChatId)) leases.bind(subChatId, window);
    return draft;
  }
}
