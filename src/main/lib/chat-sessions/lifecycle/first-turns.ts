import { getChatIdentityScope, waitForChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { SessionModelRouteService } from '#main/lib/agent-engines/session-routes/session-model-route-service.ts';
import { notifyConversationChanged } from '#main/lib/data/chats/conversation-changes.ts';
import { createChatAggregate } from '#main/lib/data/chats/create-chat.ts';
import {
  draftInactive,
  SessionDraftError,
  submissionConflict,
} from '#main/lib/data/drafts/session-draft-error.ts';
import {
  assertSessionDraftAccess,
  assertSubmissionOpen,
  deleteSessionDraft,
  getOrCreateSessionDraft,
  recordDraftCreated,
  retireSubmission,
} from '#main/lib/data/drafts/session-drafts.ts';
import { checkSubChatIdentityAccess, identityTransaction } from '#main/lib/data/ownership.ts';
import type {
  TurnInputRepository,
  TurnInputSubmission,
} from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import type { ChatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';
import {
  normalizeDirectory,
  prepareWorkspaceDirectories,
} from '#main/lib/data/workspaces/prepare-directories.ts';
import type {
  FirstTurnInput,
  FirstTurnState,
  FirstTurnTarget,
  SessionDraft,
  SubmittedFirstTurn,
} from '#shared/chats/session-drafts.ts';
import type { TurnInputState } from '#shared/turn-inputs.ts';
import type { TurnQueueService } from '../queue/turn-queue-service.ts';
import { submitMessage } from '../submission/submit-message.ts';
import type { SessionTitleService } from '../titles/session-title-service.ts';
import type { ChatSessionService } from '../turns/chat-session-service.ts';

interface Parts {
  inputs: Pick<TurnInputRepository, 'submit' | 'getSubmission'>;
  sessions: Pick<ChatSessionService, 'submitPersistentInput'>;
  queue: Pick<TurnQueueService, 'getQueueState' | 'sendQueuedNow'>;
  routes: Pick<SessionModelRouteService, 'resolveNewSubChatModelExecutionFields'>;
  workspaces: Pick<
    ChatWorkspaces,
    'prepareProjectlessTaskDirectory' | 'removePrivateWorkspaceIfUnused'
  >;
  titles: Pick<SessionTitleService, 'nameTask'>;
}

type Submission = Parameters<ChatSessionService['submitPersistentInput']>[1];

/** What the task gets beside its first message. */
interface TaskChoices extends Pick<FirstTurnInput, 'modelLevel' | 'localProjectId'> {
  windowStorageId: string;
}

/** Nobody knows how far the agent came, so the message is never sent again by itself. */
const interruptedStart = 'startup_interrupted';

const knownStates: Partial<Record<TurnInputState, FirstTurnState['state']>> = {
  consumed: 'accepted',
  queued: 'queued',
  starting: 'starting',
  removed: 'rejected',
};

/** Makes tasks of drafts: one for each draft, however often its first message arrives. */
export class SessionDraftFirstTurns {
  readonly #parts: Parts;
  /** By sub-chat, until the task is stored. */
  readonly #creations = new Map<string, { requestDigest: string; created: Promise<void> }>();

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  /** The draft that the window has, or a new one. */
  getOrCreateSessionDraft(windowStorageId: string, forceNew = false): SessionDraft {
    const isBeingCreated = (subChatId: string): boolean => this.#creations.has(subChatId);
    return getOrCreateSessionDraft({ windowStorageId, forceNew, isBeingCreated });
  }

  /** With what was gathered for it. One that has become a task stays. */
  async discardSessionDraft(subChatId: string, windowStorageId: string): Promise<void> {
    await Promise.allSettled([this.#creations.get(subChatId)?.created]);
    const { chatId, submissionId } = assertSessionDraftAccess(subChatId, windowStorageId);
    if (submissionId) return;
    deleteSessionDraft(subChatId);
    const gathered = { id: chatId, worktreePath: null, outputDirectory: null };
    await this.#parts.workspaces.removePrivateWorkspaceIfUnused(gathered);
  }

  /** Settles when the task and its message are stored. */
  async submitSessionDraftFirstTurn(
    { modelLevel, localProjectId, ...message }: FirstTurnInput,
    windowStorageId: string,
  ): Promise<SubmittedFirstTurn> {
    const { chatId, subChatId, prompt } = message;
    const { userMessageParts = [{ type: 'text', text: prompt, literal: true }] } = message;
    const cwd = message.cwd && normalizeDirectory(message.cwd);
    const choices = { modelLevel, localProjectId, windowStorageId };
    const submitted = await submitMessage(
      { ...message, cwd },
      {
        submitPersistentInput: async (params, submission) => {
          const isKnown = await this.#resumeAcceptedFirstTurn(params, submission);
          if (!isKnown) await this.#createOnce(params, submission, choices);
          return this.#parts.sessions.submitPersistentInput(params, submission);
        },
      },
    );
    void this.#parts.titles.nameTask(subChatId, userMessageParts);
    return { ...submitted, chatId, subChatId };
  }

  /** For a page that has missed the answer to its first message. */
  getSessionDraftFirstTurn({ subChatId, userMessageId }: FirstTurnTarget): FirstTurnState {
    // This settles what was cut off by the end of the application.
    if (checkSubChatIdentityAccess(subChatId)) this.#parts.queue.getQueueState(subChatId);
    return stateFromInput(this.#parts.inputs.getSubmission(userMessageId));
  }

  async #resumeAcceptedFirstTurn(
    { chatId, subChatId, userMessageId }: TurnInputParams,
    { requestDigest }: Submission,
  ): Promise<boolean> {
    const known = this.#parts.inputs.getSubmission(userMessageId);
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
    if (retryable && !(await this.#parts.queue.sendQueuedNow(subChatId, userMessageId))) {
      throw draftInactive('Session draft first turn could not be retried');
    }
    return true;
  }

  async #createOnce(
    params: TurnInputParams,
    submission: Submission,
    choices: TaskChoices,
  ): Promise<void> {
    const { subChatId, userMessageId } = params;
    const { requestDigest } = submission;
    const running = this.#creations.get(subChatId);
    if (running?.requestDigest === requestDigest) return running.created;
    if (running) {
      throw submissionConflict('An unresolved or created submission cannot change its request');
    }
    assertOpen(params, choices);
    const created = this.#create(params, submission, choices);
    this.#creations.set(subChatId, { requestDigest, created });
    try {
      await created;
    } catch (error) {
      retireSubmission(subChatId, userMessageId);
      throw error;
    } finally {
      this.#creations.delete(subChatId);
    }
  }

  async #create(
    params: TurnInputParams,
    submission: Submission,
    choices: TaskChoices,
  ): Promise<void> {
    const { inputs, routes, workspaces } = this.#parts;
    const { chatId, subChatId, userMessageId, prompt, cwd, mode } = params;
    const { modelLevel, localProjectId } = choices;
    const route = await routes.resolveNewSubChatModelExecutionFields({ modelLevel });
    const directories = cwd
      ? await prepareWorkspaceDirectories(cwd, params.outputDirectory)
      : { worktreePath: await workspaces.prepareProjectlessTaskDirectory(prompt) };
    await waitForChatIdentityScope(getChatIdentityScope());
    // All at once, so that a crash leaves either the draft or the task with its message.
    identityTransaction(() => {
      assertOpen(params, choices);
      createChatAggregate({
        chat: { id: chatId, localProjectId, ...directories },
        subChat: { id: subChatId, mode, ...route },
      });
      inputs.submit({ params, ...submission });
      recordDraftCreated(subChatId, userMessageId);
    });
    notifyConversationChanged({ chatId, subChatId, type: 'updated' });
  }
}

function assertOpen(
  { chatId, subChatId, userMessageId }: TurnInputParams,
  { windowStorageId }: TaskChoices,
): void {
  const draft = assertSessionDraftAccess(subChatId, windowStorageId);
  if (draft.chatId !== chatId) {
    throw new SessionDraftError(
      'DRAFT_TARGET_CONFLICT',
      'Session draft target does not match its reserved aggregate',
    );
  }
  assertSubmissionOpen(draft, userMessageId);
}

function stateFromInput(input: TurnInputSubmission | null): FirstTurnState {
  if (!input) return { state: 'not_started', retryable: true };
  const { state, errorCode, errorMessage } = input;
  const retryable = state === 'start_failed' && errorCode !== interruptedStart;
  const known = retryable ? 'rejected' : knownStates[state];
  return { state: known ?? 'outcome_unknown', retryable, errorCode, errorMessage };
}
