import type { SessionDraft } from '#shared/chats/session-drafts.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { checkSubChatIdentityAccess } from '../ownership.ts';
import { findChatIdOfSubChat } from '../workspaces/chat-directories.ts';
import { hasCreatedTarget } from './created-chat.ts';
import {
  draftInactive,
  SessionDraftError,
  submissionConflict,
  targetConflict,
} from './session-draft-error.ts';
import { sessionDraftRepository, type SessionDraftRow } from './session-draft-repository.ts';

/** A message that is to make a task of a draft. */
export interface SessionDraftCreationAttempt {
  subChatId: string;
  windowStorageId: string;
  submissionId: string;
  /** Equal for the same message with the same choices. */
  requestHash: string;
}

/** The ids that the new task has to take. */
export type SessionDraftTarget = Pick<SessionDraftRow, 'chatId' | 'subChatId'>;

interface Deps {
  /** Removes what was gathered for a task that will never be. */
  releaseSessionResources: (target: SessionDraftTarget) => Promise<void>;
  log: CategoryLogger;
}

/** Reserves the ids of new tasks, and makes one task of each draft, however often its first message arrives. */
export class SessionDrafts {
  readonly #deps: Deps;
  /** By sub-chat, until the task is stored. */
  readonly #creations = new Map<string, Promise<void>>();
  readonly #discards = new SingleFlight<string, void>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** The draft that the window has, or a new one. */
  getOrCreateSessionDraft(
    windowStorageId: string,
    wanted: {
      /** Beside the one that the window has. */
      forceNew?: boolean;
      preferredSubChatId?: string;
    } = {},
  ): SessionDraft {
    this.#finishDiscards(windowStorageId);
    const { forceNew, preferredSubChatId } = wanted;
    if (forceNew) return toSessionDraft(sessionDraftRepository.create(windowStorageId));
    if (preferredSubChatId !== undefined && sessionDraftRepository.get(preferredSubChatId)) {
      return this.getSessionDraft(preferredSubChatId, windowStorageId);
    }
    // One whose first message is on its way is taken: the next task needs another.
    const free = sessionDraftRepository
      .list(windowStorageId, ['draft', 'creating'])
      .filter(({ subChatId }) => !this.#creations.has(subChatId))
      .find(({ subChatId }) => !checkSubChatIdentityAccess(subChatId));
    return toSessionDraft(free ?? sessionDraftRepository.create(windowStorageId));
  }

  getSessionDraft(subChatId: string, windowStorageId: string): SessionDraft {
    return toSessionDraft(this.assertSessionDraftAccess(subChatId, windowStorageId));
  }

  /** The draft as it is now, which must be one of this window and of the running operation's identity. */
  assertSessionDraftAccess(subChatId: string, windowStorageId: string): SessionDraftRow {
    const draft = sessionDraftRepository.get(subChatId);
    if (draft?.sessionNamespace !== AppProfile.sessionNamespace) throw draftInactive();
    if (draft.windowStorageId !== windowStorageId) {
      const reason = 'Session draft belongs to another window storage partition';
      throw new SessionDraftError('DRAFT_WINDOW_MISMATCH', reason);
    }
    return this.#reconcile(draft);
  }

  /** The chat that a conversation belongs to, or will belong to once its first message is sent. */
  getReservedChatId(subChatId: string, windowStorageId: string): string {
    const chatId = findChatIdOfSubChat(subChatId);
    if (chatId) return chatId;
    const draft = this.assertSessionDraftAccess(subChatId, windowStorageId);
    if (draft.status === 'discarding') throw draftInactive();
    return draft.chatId;
  }

  /**
   * Settles when the task is there. `create` makes it with the reserved ids, and calls `check` within the
   * transaction that stores it. The same attempt again joins the first one; after a failure, which leaves
   * nothing behind, the next attempt needs an id of its own.
   */
  async runSessionDraftCreation(
    attempt: SessionDraftCreationAttempt,
    create: (target: SessionDraftTarget, check: () => void) => Promise<void>,
  ): Promise<SessionDraftTarget> {
    const draft = this.#prepareSessionDraftCreationAttempt(attempt);
    const target = { chatId: draft.chatId, subChatId: draft.subChatId };
    const { subChatId } = target;
    const running = this.#creations.get(subChatId);
    if (running) await running;
    if (running || draft.status === 'created') return target;

    sessionDraftRepository.beginAttempt(draft, attempt);
    const check = (): void => {
      const current = sessionDraftRepository.get(subChatId);
      if (current?.status !== 'creating')
        throw draftInactive('Session draft is no longer editable');
    };
    const created = create(target, check);
    this.#creations.set(subChatId, created);
    try {
      await created;
      sessionDraftRepository.changeStatus(subChatId, ['creating', 'discarding'], 'created');
      return target;
    } catch (error) {
      sessionDraftRepository.changeStatus(subChatId, ['creating'], 'draft');
      throw error;
    } finally {
      this.#creations.delete(subChatId);
    }
  }

  /** Whether that message has made the task. */
  isAcceptedSessionDraftFirstTurn(
    { chatId, subChatId }: SessionDraftTarget,
    userMessageId: string,
  ): boolean {
    const draft = sessionDraftRepository.get(subChatId);
    if (draft?.submissionId !== userMessageId || draft.chatId !== chatId) return false;
    return this.#reconcile(draft).status === 'created';
  }

  /** Gives the draft up, with what was gathered for it. One that has become a task stays. */
  async discardSessionDraft(subChatId: string, windowStorageId: string): Promise<void> {
    const { status } = this.assertSessionDraftAccess(subChatId, windowStorageId);
    if (status === 'created') return;
    sessionDraftRepository.changeStatus(subChatId, ['draft', 'creating'], 'discarding');
    await this.#discards.run(subChatId, async () => {
      await Promise.allSettled([this.#creations.get(subChatId)]);
      const draft = this.assertSessionDraftAccess(subChatId, windowStorageId);
      if (draft.status === 'created') return;
      await this.#deps.releaseSessionResources(draft);
      sessionDraftRepository.delete(subChatId);
    });
  }

  /** What failed, or what the end of the application has cut off. */
  #finishDiscards(windowStorageId: string): void {
    for (const { subChatId } of sessionDraftRepository.list(windowStorageId, ['discarding'])) {
      this.discardSessionDraft(subChatId, windowStorageId).catch((error: unknown) => {
        this.#deps.log.warn('A draft could not be discarded', { error: errorMessage(error) });
      });
    }
  }

  /** Fails unless the attempt may make the task, or is the one that makes it or has made it. */
  #prepareSessionDraftCreationAttempt(attempt: SessionDraftCreationAttempt): SessionDraftRow {
    const { subChatId, windowStorageId, submissionId, requestHash } = attempt;
    const draft = this.assertSessionDraftAccess(subChatId, windowStorageId);
    if (draft.status === 'discarding') throw draftInactive('Session draft is no longer editable');
    if (sessionDraftRepository.isRetiredAttempt(subChatId, submissionId)) {
      throw submissionConflict('A superseded submission ID cannot be reused');
    }
    const isKnown = draft.submissionId === submissionId;
    const isSameAttempt = isKnown && draft.requestHash === requestHash;
    const isTaken = draft.status === 'created' || this.#creations.has(subChatId);
    // A creation that the end of the application cut off has left nothing, so another attempt may follow it.
    if (!isSameAttempt && (isTaken || (isKnown && draft.status === 'creating'))) {
      throw submissionConflict('An unresolved or created submission cannot change its request');
    }
    if (isKnown && draft.status === 'draft') {
      throw submissionConflict('A completed failed attempt requires a new submission ID');
    }
    return draft;
  }

  /** The application may have ended between the task and the note that it is there. */
  #reconcile(draft: SessionDraftRow): SessionDraftRow {
    const { subChatId, status } = draft;
    if (status === 'draft' || this.#creations.has(subChatId)) return draft;
    const isCreated = hasCreatedTarget(draft);
    if (isCreated === (status === 'created')) return draft;
    if (!isCreated) throw targetConflict('Created session draft target is missing');
    sessionDraftRepository.changeStatus(subChatId, [status], 'created');
    return { ...draft, status: 'created' };
  }
}

function toSessionDraft({
  chatId,
  subChatId,
  status,
  windowStorageId,
}: SessionDraftRow): SessionDraft {
  return { chatId, subChatId, status, windowStorageId };
}
