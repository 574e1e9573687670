import { SingleFlight } from '#shared/async/single-flight.ts';
import type { SessionDraft } from '#shared/chats/session-drafts.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { checkSubChatIdentityAccess } from '../ownership.ts';
import { findChatIdOfSubChat } from '../workspaces/chat-directories.ts';
import {
  type CreatedChat,
  readCreatedSessionDraftChat,
  type SessionDraftTarget,
} from './created-chat.ts';
import { type DraftAccounts, DraftLeases, type DraftWindow } from './draft-leases.ts';
import { SessionDraftAccess } from './session-draft-access.ts';
import { draftInactive, submissionConflict } from './session-draft-error.ts';
import { sessionDraftRepository, type SessionDraftRow } from './session-draft-repository.ts';

/** One attempt to create a task from a draft. */
export interface SessionDraftCreationAttempt {
  subChatId: string;
  window: DraftWindow;
  submissionId: string;
  /** The hash is equal for the same message with the same options. */
  requestHash: string;
}

interface Deps {
  /** Removes the attachments and other resources of a discarded draft. */
  releaseSessionResources: (target: SessionDraftTarget) => Promise<void>;
  getAccounts: () => DraftAccounts | undefined;
  log: CategoryLogger;
}

/**
 * Reserves the ids of new tasks and creates exactly one task per draft, however often its first message is sent.
 */
export class SessionDrafts {
  readonly access: SessionDraftAccess;
  readonly #deps: Deps;
  readonly #leases: DraftLeases;
  /** Holds the running creations, by sub-chat id. */
  readonly #creations = new Map<string, Promise<CreatedChat>>();
  readonly #discards = new SingleFlight<string, SessionDraft>();

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#leases = new DraftLeases(deps.getAccounts);
    this.access = new SessionDraftAccess({
      leases: this.#leases,
      isCreating: (subChatId) => this.#creations.has(subChatId),
    });
  }

  /** Returns the window's unused draft, or creates one. */
  getOrCreateSessionDraft(
    window: DraftWindow,
    wanted: {
      /** Creates a new draft even if the window has one. */
      forceNew?: boolean;
      preferredSubChatId?: string;
    } = {},
  ): SessionDraft {
    this.#finishDiscards(window);
    const known = wanted.forceNew ? undefined : this.#findDraft(window, wanted.preferredSubChatId);
    const { subChatId } = known ?? sessionDraftRepository.create(window.storageId);
    return this.getSessionDraft(subChatId, window);
  }

  getSessionDraft(subChatId: string, window: DraftWindow): SessionDraft {
    return toSessionDraft(this.#require(subChatId, window));
  }

  /** Returns the id of the chat that a conversation belongs to, or that is reserved for it. */
  getReservedChatId(subChatId: string, window: DraftWindow): string {
    return findChatIdOfSubChat(subChatId) ?? this.#require(subChatId, window, false).chatId;
  }

  /** Returns the result of a repeated attempt that is running or has succeeded, or undefined for a new attempt. */
  resumeAcceptedSessionDraftCreation(
    attempt: SessionDraftCreationAttempt,
  ): Promise<CreatedChat> | undefined {
    return this.#findResult(this.#prepareSessionDraftCreationAttempt(attempt));
  }

  /**
   * Creates the task. `create` must use the reserved ids and call `check` inside its transaction. Repeating an
   * attempt joins the first one; after a failure the next attempt needs a new id.
   */
  async runSessionDraftCreation(
    attempt: SessionDraftCreationAttempt,
    create: (target: SessionDraftTarget, check: () => void) => Promise<unknown>,
  ): Promise<CreatedChat> {
    const draft = this.#prepareSessionDraftCreationAttempt(attempt);
    const accepted = this.#findResult(draft);
    if (accepted) return accepted;

    const { chatId, subChatId } = draft;
    const lease = this.#leases.bind(subChatId, attempt.window);
    sessionDraftRepository.beginAttempt(draft, attempt);
    const check = (): void => {
      const isCreating = sessionDraftRepository.get(subChatId)?.status === 'creating';
      if (!isCreating || this.#leases.get(subChatId) !== lease) throw noLongerEditable();
    };
    const creation = this.#create(draft, () => create({ chatId, subChatId }, check)).finally(() =>
      this.#creations.delete(subChatId),
    );
    this.#creations.set(subChatId, creation);
    return creation;
  }

  /** Lists the drafts whose discard is unfinished, except those that another open window holds. */
  listDiscardingSessionDrafts(window: DraftWindow): SessionDraftRow[] {
    return sessionDraftRepository.list(window.storageId, ['discarding']).filter(({ subChatId }) => {
      const holder = this.#leases.get(subChatId)?.window;
      return !holder || holder.id === window.id || holder.isClosed();
    });
  }

  /** Discards a draft and its resources, unless it has become a task. Returns its final state. */
  async discardSessionDraft(subChatId: string, window: DraftWindow): Promise<SessionDraft> {
    const before = this.#require(subChatId, window);
    if (before.status === 'created') return toSessionDraft(before);
    sessionDraftRepository.changeStatus(subChatId, ['draft', 'creating'], 'discarding');
    return this.#discards.run(subChatId, async () => {
      await Promise.allSettled([this.#creations.get(subChatId)]);
      const draft = toSessionDraft(this.#require(subChatId, window));
      this.#leases.revoke(subChatId);
      if (draft.status === 'created') return draft;
      await this.#deps.releaseSessionResources(draft);
      sessionDraftRepository.delete(subChatId);
      return { ...draft, status: 'discarded' };
    });
  }

  #require(subChatId: string, window: DraftWindow, allowDiscarding = true): SessionDraftRow {
    const options = { allowCreating: true, allowDiscarding };
    const draft = this.access.assertSessionDraftAccess(subChatId, window, options);
    if (!draft) throw draftInactive();
    return draft;
  }

  #findDraft(window: DraftWindow, preferredId: string | undefined): SessionDraftRow | undefined {
    const preferred =
      preferredId === undefined ? undefined : sessionDraftRepository.get(preferredId);
    if (preferred) return preferred;
    // A draft whose first message is being submitted is taken, so the next task needs another.
    return sessionDraftRepository
      .list(window.storageId, ['draft', 'creating'])
      .find(
        ({ subChatId }) =>
          !this.#creations.has(subChatId) && !checkSubChatIdentityAccess(subChatId),
      );
  }

  #findResult(draft: SessionDraftRow): Promise<CreatedChat> | undefined {
    if (draft.status === 'created') return Promise.resolve(readCreatedSessionDraftChat(draft));
    return this.#creations.get(draft.subChatId);
  }

  async #create(draft: SessionDraftRow, create: () => Promise<unknown>): Promise<CreatedChat> {
    const { subChatId } = draft;
    try {
      await create();
    } catch (error) {
      sessionDraftRepository.changeStatus(subChatId, ['creating'], 'draft');
      throw error;
    }
    sessionDraftRepository.changeStatus(subChatId, ['creating', 'discarding'], 'created');
    this.#leases.revoke(subChatId);
    return readCreatedSessionDraftChat(draft);
  }

  /** Retries discards that failed or were interrupted by a shutdown. */
  #finishDiscards(window: DraftWindow): void {
    for (const { subChatId } of this.listDiscardingSessionDrafts(window)) {
      this.discardSessionDraft(subChatId, window).catch((error: unknown) => {
        this.#deps.log.warn('Failed to discard a draft', { error: errorMessage(error) });
      });
    }
  }

  /** Throws unless the attempt may create the task, or repeats the attempt that is creating or has created it. */
  #prepareSessionDraftCreationAttempt(attempt: SessionDraftCreationAttempt): SessionDraftRow {
    const { subChatId, window, submissionId, requestHash } = attempt;
    const draft = this.#require(subChatId, window);
    if (draft.status === 'discarding') throw noLongerEditable();
    if (sessionDraftRepository.isRetiredAttempt(subChatId, submissionId)) {
      throw submissionConflict('A superseded submission ID cannot be reused');
    }
    const isKnown = draft.submissionId === submissionId;
    const isSameAttempt = isKnown && draft.requestHash === requestHash;
    const isTaken = draft.status === 'created' || this.#creations.has(subChatId);
    // A creation that was interrupted by a shutdown left nothing behind, so a new attempt may follow.
    if (!isSameAttempt && (isTaken || (isKnown && draft.status === 'creating'))) {
      throw submissionConflict('An unresolved or created submission cannot change its request');
    }
    if (isKnown && draft.status === 'draft') {
      throw submissionConflict('A completed failed attempt requires a new submission ID');
    }
    return draft;
  }
}

function noLongerEditable(): Error {
  return draftInactive('Session draft is no longer editable');
}

function toSessionDraft({
  chatId,
  subChatId,
  status,
  windowStorageId,
}: SessionDraftRow): SessionDraft {
  return { chatId, subChatId, status, windowStorageId };
}
