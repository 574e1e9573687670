import { marketingTask } from '#main/lib/data/chats/core/chat-fields.ts';
import { ChatFields } from '#main/lib/data/chats/core/define-chat-field.ts';
import { activeVadavorId } from '#main/lib/data/chats/managed-conversations.ts';
import type { DraftWindow } from '#main/lib/data/drafts/draft-leases.ts';
import type { SessionDrafts } from '#main/lib/data/drafts/session-drafts.ts';
import {
  draftInactive,
  SessionDraftError,
  submissionConflict,
  targetConflict,
} from '#main/lib/data/drafts/session-draft-error.ts';
import type { SessionDraftRow } from '#main/lib/data/drafts/session-draft-repository.ts';
import type {
  TurnInputRepository,
  TurnInputSubmission,
} from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import { normalizeDirectory } from '#main/lib/data/workspaces/prepare-directories.ts';
import type { TrackingService } from '#main/lib/observability/tracking-service.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import type {
  FirstTurnInput,
  FirstTurnState,
  FirstTurnTarget,
  SubmittedFirstTurn,
} from '#shared/chats/session-drafts.ts';
import { errorCode } from '#shared/errors.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { CHAT_EVENTS } from '#shared/tracking-events/chat.ts';
import type { TurnInputState } from '#shared/turn-inputs.ts';
import type { TurnQueueService } from '../queue/turn-queue-service.ts';
import type { SubmittedMessage } from '#shared/chat-session/submit-message.ts';
import { submitWithOwnUploads, type UploadAdopter } from '../submission/adopt-uploads.ts';
import { createComposerCheck, submitWithAnnotationCheck } from '../submission/annotation-check.ts';
import { durableMessageRequestDigest, isInputOf } from '../turns/durable-submissions.ts';
import { toTurnInputParams } from '../submission/submit-message.ts';
import type { ChatSessionService } from '../turns/chat-session-service.ts';
import type { ChatCreation } from './chat-creation.ts';

interface Deps {
  creation: Pick<ChatCreation, 'createChat'>;
  drafts: Pick<SessionDrafts, 'access'>;
  inputs: Pick<TurnInputRepository, 'submit' | 'getSubmission'>;
  sessions: Pick<ChatSessionService, 'submitPersistentInput'>;
  queue: Pick<TurnQueueService, 'getQueueState' | 'sendQueuedNow'>;
  workspaces: UploadAdopter;
  track: TrackingService['track'];
}

interface PreparedFirstTurn {
  requestDigest: string;
  /** Throws if the runtime profile or the draft has changed since the window sent the message. */
  beforeCommit: () => void;
}

/** The options that a new task gets along with its first message. */
interface TaskChoices extends Pick<
  FirstTurnInput,
  'modelLevel' | 'localProjectId' | 'vadavorId' | 'marketingTaskId'
> {
  window: DraftWindow;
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
    input: FirstTurnInput,
    window: DraftWindow,
  ): Promise<SubmittedFirstTurn> {
    try {
      return await this.#submit(input, window);
    } catch (error) {
      const event_type = CHAT_EVENTS.TASK_SUBMIT_FAILED;
      this.#deps.track({ event_type, error_code: errorCode(error) });
      throw error;
    }
  }

  async #submit(
    { modelLevel, localProjectId, vadavorId, marketingTaskId, ...message }: FirstTurnInput,
    window: DraftWindow,
  ): Promise<SubmittedFirstTurn> {
    businessAdmission.assertAvailable();
    const params = toTurnInputParams({
      ...message,
      cwd: message.cwd && normalizeDirectory(message.cwd),
    });
    const prepared = this.#prepareSessionDraftFirstTurn(params, window);
    const submission = { requestDigest: prepared.requestDigest, source: 'desktop' } as const;
    const submit = async (checked: TurnInputParams): Promise<SubmittedMessage> => {
      if (!(await this.#resumeAcceptedSessionDraftFirstTurn(checked, prepared))) {
        const choices = { modelLevel, localProjectId, vadavorId, marketingTaskId, window };
        await this.#createTask(checked, prepared, choices);
      }
      return this.#deps.sessions.submitPersistentInput(checked, submission);
    };
    const checks = { submitWithSensitiveCheck: createComposerCheck() };
    const submitted = await submitWithOwnUploads(params, this.#deps.workspaces, (adopted) =>
      submitWithAnnotationCheck('create-chat', adopted, checks, submit),
    );
    return { ...submitted, chatId: params.chatId, subChatId: params.subChatId };
  }

  /** Returns the state of a first message, for a page that missed the reply to its submission. */
  getSessionDraftFirstTurn(target: FirstTurnTarget, window: DraftWindow): FirstTurnState {
    const { subChatId, userMessageId } = target;
    const { chatId, status } = this.#firstTurnRecord(target, window);
    // Reading the queue repairs inputs that a shutdown interrupted.
    if (status === 'created') this.#deps.queue.getQueueState(subChatId);
    const input = this.#deps.inputs.getSubmission(userMessageId);
    if (input && (!isInputOf(input, { ...target, chatId }) || input.requestDigest === undefined)) {
      throw submissionConflict('Session draft first turn admission identity changed');
    }
    return stateFromInput(input);
  }

  /** Returns the draft. Throws unless the window may use it and no other message has made it a task. */
  #firstTurnRecord(
    target: FirstTurnTarget & { chatId?: string },
    window: DraftWindow,
  ): SessionDraftRow {
    const { access } = this.#deps.drafts;
    const draft = access.assertSessionDraftAccess(target.subChatId, window, {
      allowCreating: true,
    });
    if (!draft) throw draftInactive();
    if ((target.chatId ?? draft.chatId) !== draft.chatId) {
      throw targetConflict('Session draft target does not match its reserved aggregate');
    }
    if (draft.status === 'created' && draft.submissionId !== target.userMessageId) {
      throw submissionConflict('Session draft first turn requires its reserved submission ID');
    }
    return draft;
  }

  #prepareSessionDraftFirstTurn(params: TurnInputParams, window: DraftWindow): PreparedFirstTurn {
    this.#firstTurnRecord(params, window);
    const { runtimeGeneration } = AppProfile;
    return {
      requestDigest: durableMessageRequestDigest(params),
      beforeCommit: () => {
        if (AppProfile.runtimeGeneration !== runtimeGeneration) {
          const reason = 'Session draft first turn runtime changed during admission';
          throw new SessionDraftError('DRAFT_IDENTITY_MISMATCH', reason);
        }
        this.#firstTurnRecord(params, window);
      },
    };
  }

  /** Returns whether the message was admitted before. If its start failed, it is tried again. */
  async #resumeAcceptedSessionDraftFirstTurn(
    params: TurnInputParams,
    { requestDigest, beforeCommit }: PreparedFirstTurn,
  ): Promise<boolean> {
    const { inputs, queue } = this.#deps;
    const { subChatId, userMessageId } = params;
    beforeCommit();
    const known = inputs.getSubmission(userMessageId);
    if (!known) return false;
    if (!isInputOf(known, params) || known.requestDigest !== requestDigest) {
      throw submissionConflict('Session draft first turn request changed');
    }
    if (known.state === 'removed' || unconfirmed.includes(known.errorCode)) {
      throw draftInactive(
        'Session draft first turn cannot be submitted again after an unconfirmed or removed admission',
      );
    }
    if (known.state !== 'start_failed') return true;
    if (await queue.sendQueuedNow(subChatId, userMessageId, beforeCommit)) return true;
    throw draftInactive('Session draft first turn could not be retried');
  }

  /** The task is stored together with its message. */
  async #createTask(
    params: TurnInputParams,
    { requestDigest, beforeCommit }: PreparedFirstTurn,
    { modelLevel, localProjectId, vadavorId, marketingTaskId, window }: TaskChoices,
  ): Promise<void> {
    const { creation, inputs } = this.#deps;
    const { subChatId, userMessageId: submissionId, cwd, outputDirectory, mode, prompt } = params;
    const fields = new ChatFields()
      .set(activeVadavorId, vadavorId)
      .set(marketingTask, marketingTaskId);
    await creation.createChat(
      {
        mode,
        modelLevel,
        localProjectId,
        cwd,
        outputDirectory,
        prompt,
        ...((vadavorId || marketingTaskId) && { fields }),
      },
      {
        sessionDraft: { subChatId, window, submissionId, requestHash: requestDigest },
        checkBeforeCommit() {
          beforeCommit();
          inputs.submit({ params, requestDigest, source: 'desktop' });
        },
      },
    );
  }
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
