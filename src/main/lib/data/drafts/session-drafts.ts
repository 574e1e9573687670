import type { SessionDraft } from '#shared/chats/session-drafts.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { getCurrentSessionNamespace } from '../chats/session-namespace.ts';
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

/** One attempt to create a task from a draft. */
export interface SessionDraftCreationAttempt {
  subChatId: string;
  windowStorageId: string;
  submissionId: string;
  /** The hash is equal for the same message with the same options. */
  requestHash: string;
}

/** The reserved ids that the new task must use. */
export type SessionDraftTarget = Pick<SessionDraftRow, 'chatId' | 'subChatId'>;

interface Deps {
  /** Removes the attachments and other resources of a discarded draft. */
  releaseSessionResources: (target: SessionDraftTarget) => Promise<void>;
  log: CategoryLogger;
}

/**
 * Reserves the ids of new tasks and creates exactly one task per draft, however often its first message is sent.
 */
export class SessionDrafts {
  readonly #deps: Deps;
  /** Holds the running creations, by sub-chat id. */
  readonly #creations = new Map<string, Promise<void>>();
  readonly #discards = new SingleFlight<string, void>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the window's unused draft, or creates one. */
  getOrCreateSessionDraft(
    windowStorageId: string,
    wanted: {
      /** Creates a new draft even if the window has one. */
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
    // A draft whose first message is being submitted is taken, so the next task needs another.
    const free = sessionDraftRepository
      .list(windowStorageId, ['draft', 'creating'])
      .filter(({ subChatId }) => !this.#creations.has(subChatId))
      .find(({ subChatId }) => !checkSubChatIdentityAccess(subChatId));
    return toSessionDraft(free ?? sessionDraftRepository.create(windowStorageId));
  }

  getSessionDraft(subChatId: string, windowStorageId: string): SessionDraft {
    return toSessionDraft(this.assertSessionDraftAccess(subChatId, windowStorageId));
  }

  /** Returns the reconciled draft. Throws unless it belongs to this window and the current identity. */
  assertSessionDraftAccess(subChatId: string, windowStorageId: string): SessionDraftRow {
    const draft = sessionDraftRepository.get(subChatId);
    if (draft?.sessionNamespace !== getCurrentSessionNamespace()) throw draftInactive();
    if (draft.windowStorageId !== windowStorageId) {
      const reason = 'Session draft belongs to another window storage partition';
      throw new SessionDraftError('DRAFT_WINDOW_MISMATCH', reason);
    }
    return this.#reconcile(draft);
  }

  /** Returns the id of the chat that a conversation belongs to, or that is reserved for it. */
  getReservedChatId(subChatId: string, windowStorageId: string): string {
    const chatId = findChatIdOfSubChat(subChatId);
    if (chatId) return chatId;
    const draft = this.assertSessionDraftAccess(subChatId, windowStorageId);
    if (draft.status === 'discarding') throw draftInactive();
    return draft.chatId;
  }

  /**
   * Creates the task. `create` must use the reserved ids and call `check` inside its transaction. Repeating an
   * attempt joins the first one; after a failure the next attempt needs a new id.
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

  /** Returns whether this message created the task. */
  isAcceptedSessionDraftFirstTurn(
    { chatId, subChatId }: SessionDraftTarget,
    userMessageId: string,
  ): boolean {
    const draft = sessionDraftRepository.get(subChatId);
    if (draft?.submissionId !== userMessageId || draft.chatId !== chatId) return false;
    return this.#reconcile(draft).status === 'created';
  }

  /** Discards a draft and its resources, unless it has become a task. */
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

  /** Retries discards that failed or were interrupted by a shutdown. */
  #finishDiscards(windowStorageId: string): void {
    for (const { subChatId } of sessionDraftRepository.list(windowStorageId, ['discarding'])) {
      this.discardSessionDraft(subChatId, windowStorageId).catch((error: unknown) => {
        this.#deps.log.warn('Failed to discard a draft', { error: errorMessage(error) });
      });
    }
  }

  /** Throws unless the attempt may create the task, or repeats the attempt that is creating or has created it. */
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
    // A creation that was interrupted by a shutdown left nothing behind, so a new attempt may follow.
    if (!isSameAttempt && (isTaken || (isKnown && draft.status === 'creating'))) {
      throw submissionConflict('An unresolved or created submission cannot change its request');
    }
    if (isKnown && draft.status === 'draft') {
      throw submissionConflict('A completed failed attempt requires a new submission ID');
    }
    return draft;
  }

  /** Repairs the status of a draft whose task was stored just before the application exited. */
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
