import { AppProfile } from '#shared/profile/app-profile.ts';
import { assertChatInCurrentMode } from '../chats/chat-records.ts';
import { getCurrentSessionNamespace } from '../chats/core/session-namespace.ts';
import { readCreatedChatAggregateForSubChat, reconcile } from './created-chat.ts';
import type { DraftLeases, DraftWindow } from './draft-leases.ts';
import {
  BrowserSessionDeletedError,
  draftInactive,
  targetConflict,
  windowMismatch,
} from './session-draft-error.ts';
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

  /** Throws unless the window may use the browser of a task or draft. Returns the draft, if there is one. */
  assertBrowserSessionAccess(
    subChatId: string,
    window: DraftWindow,
    options?: AccessOptions,
  ): SessionDraftRow | undefined {
    const stored = sessionDraftRepository.get(subChatId);
    const draft =
      stored?.status === 'created'
        ? stored
        : this.assertSessionDraftAccess(subChatId, window, options);
    if (draft && draft.status !== 'created') return draft;
    const { chat } = readCreatedChatAggregateForSubChat(subChatId);
    if (!chat || (draft && draft.chatId !== chat.id)) {
      throw targetConflict('Browser session target was not found');
    }
    assertChatInCurrentMode(chat);
    if (chat.deletedAt) throw new BrowserSessionDeletedError();
    return draft;
  }

  /**
   * Returns a check to run before something that was gathered for the draft is committed. The check throws once
   * the draft has changed hands, or has moved on other than by the given submission.
   */
  captureSessionDraftMaterialObservation(
    { subChatId }: Pick<SessionDraftRow, 'subChatId'>,
    window: DraftWindow,
    submissionId?: string,
  ): () => void {
    const { leases } = this.#deps;
    const lease = leases.get(subChatId);
    if (lease?.window.id !== window.id) {
      throw windowMismatch('Session draft material observation requires its owning window');
    }
    const { runtimeGeneration } = AppProfile;
    const check = (): void => {
      const draft = sessionDraftRepository.get(subChatId);
      const isOpen =
        draft?.status === 'draft' ||
        (draft?.status === 'creating' && draft.submissionId === submissionId);
      const isUnchanged =
        leases.get(subChatId) === lease && AppProfile.runtimeGeneration === runtimeGeneration;
      if (isOpen && isUnchanged) return;
      throw draftInactive('Session draft material observation is no longer current');
    };
    check();
    return check;
  }
}
