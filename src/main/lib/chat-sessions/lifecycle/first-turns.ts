import type { SessionDrafts } from '#main/lib/data/drafts/session-drafts.ts';
import {
  draftInactive,
  SessionDraftError,
  submissionConflict,
  targetConflict,
} from '#main/lib/data/drafts/session-draft-error.ts';
import { getMessageById } from '#main/lib/data/messages/message-lookups.ts';
import { checkSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { retainCancelledFirstTurn } from '#main/lib/data/turn-inputs/stopped-first-turns.ts';
import type {
  TurnInputRepository,
  TurnInputSubmission,
} from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import { normalizeDirectory } from '#main/lib/data/workspaces/prepare-directories.ts';
import type {
  FirstTurnInput,
  FirstTurnState,
  FirstTurnTarget,
  SubmittedFirstTurn,
} from '#shared/chats/session-drafts.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import type { TurnInputState } from '#shared/turn-inputs.ts';
import type { TurnQueueService } from '../queue/turn-queue-service.ts';
import { submitMessage } from '../submission/submit-message.ts';
import type { ChatSessionService } from '../turns/chat-session-service.ts';
import type { ChatCreation } from './chat-creation.ts';

interface Deps {
  creation: Pick<ChatCreation, 'createChat'>;
  drafts: Pick<SessionDrafts, 'assertSessionDraftAccess' | 'isAcceptedSessionDraftFirstTurn'>;
  inputs: Pick<TurnInputRepository, 'submit' | 'getSubmission'>;
  sessions: Pick<ChatSessionService, 'submitPersistentInput'>;
  queue: Pick<TurnQueueService, 'getQueueState' | 'sendQueuedNow'>;
}

type Submission = Parameters<ChatSessionService['submitPersistentInput']>[1];

/** The options that a new task gets along with its first message. */
interface TaskChoices extends Pick<FirstTurnInput, 'modelLevel' | 'localProjectId'> {
  windowStorageId: string;
  /** Throws if the runtime profile has changed since the window sent the message. */
  beforeCommit: () => void;
}

/** After these errors the agent's progress is unknown, so the message is never resent automatically. */
const unconfirmed: readonly unknown[] = ['startup_interrupted', 'first_turn_stop_unconfirmed'];

const knownStates: Partial<Record<TurnInputState, FirstTurnState['state']>> = {
  consumed: 'accepted',
  cancelled: 'accepted',
  queued: 'queued',
  starting: 'starting',
  removed: 'rejected',
};

/** Turns the first message of a new task into the task, its first input and its first answer. */
export class SessionDraftFirstTurns {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Creates the task and resolves once it and its message are stored. */
  async submitSessionDraftFirstTurn(
    { modelLevel, localProjectId, ...message }: FirstTurnInput,
    windowStorageId: string,
  ): Promise<SubmittedFirstTurn> {
    const { chatId, subChatId } = message;
    const cwd = message.cwd && normalizeDirectory(message.cwd);
    const beforeCommit = watchRuntime();
    const choices = { modelLevel, localProjectId, windowStorageId, beforeCommit };
    const submitted = await submitMessage(
      { ...message, cwd },
      {
        submitPersistentInput: async (params, submission) => {
          const isKnown = await this.#resumeAcceptedFirstTurn(params, submission, beforeCommit);
          if (!isKnown) await this.#createTask(params, submission, choices);
          return this.#deps.sessions.submitPersistentInput(params, submission);
        },
      },
    );
    return { ...submitted, chatId, subChatId };
  }

  /** Returns the state of a first message, for a page that missed the reply to its submission. */
  getSessionDraftFirstTurn({ subChatId, userMessageId }: FirstTurnTarget): FirstTurnState {
    // Reading the queue repairs inputs that a shutdown interrupted.
    if (checkSubChatIdentityAccess(subChatId)) this.#deps.queue.getQueueState(subChatId);
    return stateFromInput(this.#deps.inputs.getSubmission(userMessageId));
  }

  /**
   * Keeps a task's first message that was stopped before it was shown, so that the user gets it back. Returns
   * false for any other message.
   */
  retainUnprojectedCancelledFirstTurn(target: FirstTurnTarget & { chatId: string }): boolean {
    const { subChatId, userMessageId } = target;
    return (
      this.#deps.drafts.isAcceptedSessionDraftFirstTurn(target, userMessageId) &&
      !getMessageById(subChatId, userMessageId) &&
      retainCancelledFirstTurn(target)
    );
  }

  async #resumeAcceptedFirstTurn(
    { chatId, subChatId, userMessageId }: TurnInputParams,
    { requestDigest }: Submission,
    beforeCommit: () => void,
  ): Promise<boolean> {
    const known = this.#deps.inputs.getSubmission(userMessageId);
    if (!known) return false;
    if (
      known.chatId !== chatId ||
      known.subChatId !== subChatId ||
      known.requestDigest !== requestDigest
    ) {
      throw submissionConflict('Session draft first turn request changed');
    }
    const { state, retryable } = stateFromInput(known);
    if (known.state === 'removed' || state === 'outcome_unknown') {
      throw draftInactive(
        'Session draft first turn cannot be submitted again after an unconfirmed or removed admission',
      );
    }
    const { queue } = this.#deps;
    if (retryable && !(await queue.sendQueuedNow(subChatId, userMessageId, beforeCommit))) {
      throw draftInactive('Session draft first turn could not be retried');
    }
    return true;
  }

  /** The task is stored together with its message. */
  async #createTask(
    params: TurnInputParams,
    submission: Submission,
    choices: TaskChoices,
  ): Promise<void> {
    const { creation, drafts, inputs } = this.#deps;
    const { chatId, subChatId, userMessageId: submissionId, cwd, mode, prompt } = params;
    const { windowStorageId, modelLevel, localProjectId, beforeCommit } = choices;
    const { requestDigest: requestHash } = submission;
    if (drafts.assertSessionDraftAccess(subChatId, windowStorageId).chatId !== chatId) {
      throw targetConflict('Session draft target does not match its reserved aggregate');
    }
    const { outputDirectory } = params;
    await creation.createChat(
      { mode, modelLevel, localProjectId, cwd, outputDirectory, prompt },
      {
        sessionDraft: { subChatId, windowStorageId, submissionId, requestHash },
        checkBeforeCommit() {
          beforeCommit();
          inputs.submit({ params, ...submission });
        },
      },
    );
  }
}

function watchRuntime(): () => void {
  const { runtimeGeneration } = AppProfile;
  return () => {
    if (AppProfile.runtimeGeneration === runtimeGeneration) return;
    const reason = 'Session draft first turn runtime changed during admission';
    throw new SessionDraftError('DRAFT_IDENTITY_MISMATCH', reason);
  };
}

function stateFromInput(input: TurnInputSubmission | null): FirstTurnState {
  if (!input) return { state: 'not_started', retryable: true };
  const { state, errorCode, errorMessage } = input;
  const retryable = state === 'start_failed' && !unconfirmed.includes(errorCode);
  const known = retryable ? 'rejected' : knownStates[state];
  return {
    state: known ?? 'outcome_unknown',
    retryable,
    queueItemId: input.id,
    errorCode,
    errorMessage,
  };
}
