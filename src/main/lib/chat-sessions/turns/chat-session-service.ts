import { assertLocalIdentityScope, getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { listConversationsOfChats } from '#main/lib/data/chats/delete-chats.ts';
import {
  assertSubChatIdentityAccess,
  checkSubChatIdentityAccess,
} from '#main/lib/data/ownership.ts';
import type { TurnInputRepository } from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import { PendingLocalFileAttachments } from '#main/lib/files/attachments/local-file-attachments.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { conversationLogger } from '#shared/bound-logger.ts';
import type { PendingInteraction } from '#shared/chat-session/interactions.ts';
import type { SubmittedMessage } from '#shared/chat-session/submit-message.ts';
import type { StreamingSnapshot } from '#shared/chat-session/window-events.ts';
import { CodedError } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { TurnInputSource } from '#shared/turn-inputs.ts';
import type { TurnExecutionOptions } from './execution-options.ts';
import { toAttachingMessage } from './store-user-message.ts';
import {
  prepareBuiltinWorkbenchSubmission,
  prepareWorkbenchSubmission,
  type WorkbenchSubmissions,
} from './workbench-submissions.ts';
import type { TurnExtensions } from './turn-extensions.ts';
import {
  assertApprovedAnnotationSubmission,
  identifyTurnInput,
  type SubmittedTurnInput,
} from './accept-turn-input.ts';
import type { TurnInputLatencyTracker } from './input-latency.ts';
import { listStreamingSubChats, settleInterruptedTurn } from './interrupted-turn.ts';
import type { RunningTurn, TurnStop } from './running-turn.ts';
import type { ExecutionEnvironmentState, RunningTaskInfo, RunningTurns } from './running-turns.ts';
import { describeSessions, type SessionDiagnostics } from './session-diagnostics.ts';
import type { TurnDispatcher } from './turn-dispatcher.ts';
import type { TurnOutcomes } from './turn-outcomes.ts';
import type { VolatileAgentTurns } from './volatile-agent-turns.ts';

interface Deps {
  inputs: Pick<
    TurnInputRepository,
    | 'submit'
    | 'getSubmission'
    | 'getSnapshot'
    | 'getQueueCounts'
    | 'pauseForUserStop'
    | 'pauseForFailedTurn'
    | 'holdInTrash'
  >;
  turns: RunningTurns;
  dispatcher: TurnDispatcher;
  volatileAgentTurns: Pick<VolatileAgentTurns, 'hasPending' | 'pause' | 'clear'>;
  outcomes: Pick<TurnOutcomes, 'settle'>;
  latency: Pick<TurnInputLatencyTracker, 'noteTurnInputReceived'>;
  extensions: Pick<TurnExtensions, 'assertAllowed' | 'inputAcceptors'>;
  interactions: { snapshot(subChatId: string): PendingInteraction[] };
  workbenchSubmissions: Pick<WorkbenchSubmissions, 'track'>;
  log: CategoryLogger;
}

interface PersistentSubmission {
  /** Tells a repeated submission of the same input from a different input with the same id. */
  requestDigest: string;
  source: TurnInputSource;
  /** Overrides the conversation's follow-up mode for this input. */
  mode?: 'followup' | 'steer';
  /** See the column of the same name. */
  deliveryPolicy?: string;
  /** Runs right before the input is stored. If it throws, nothing is stored. */
  beforeCommit?: () => void;
}

export interface StopGuard {
  /** The turn that the caller means. A different turn that has started since keeps running. */
  hostTurnId: string;
  /** Throws if the caller may no longer stop the turn. */
  check?: () => void;
}

/** Accepts inputs from every source, reports what is running, and stops turns. */
export class ChatSessionService {
  readonly #deps: Deps;
  readonly #attachments = new PendingLocalFileAttachments();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  isTaskRunning(subChatId: string): boolean {
    return this.getRunningTurn(subChatId) !== undefined;
  }

  getRunningTurn(subChatId: string): RunningTurn | undefined {
    return this.#deps.turns.get(subChatId);
  }

  getRunningTaskIds(): string[] {
    return this.#deps.turns.getRunningTaskIds();
  }

  getRunningTaskInfo(subChatId: string): RunningTaskInfo | null {
    return this.#deps.turns.getRunningTaskInfo(subChatId);
  }

  /** The conversation's execution environment may be changed only while this state is "idle". */
  getExecutionEnvironmentState(subChatId: string): ExecutionEnvironmentState {
    return this.#deps.turns.getExecutionEnvironmentState(subChatId);
  }

  /** Returns true if anything is running, starting or waiting in the conversation. */
  hasPendingExecution(subChatId: string): boolean {
    const { dispatcher, volatileAgentTurns } = this.#deps;
    return (
      this.getExecutionEnvironmentState(subChatId).type !== 'idle' ||
      dispatcher.hasPendingOperation(subChatId) ||
      volatileAgentTurns.hasPending(subChatId) ||
      dispatcher.hasRunnableInput(subChatId)
    );
  }

  getDiagnostics(): SessionDiagnostics {
    return describeSessions(this.#deps.turns.all, this.#deps.inputs.getQueueCounts());
  }

  /** Returns the answer that is streaming, or null, for a page that opens the conversation. */
  getSnapshot(subChatId: string): StreamingSnapshot | null {
    assertSubChatIdentityAccess(subChatId);
    const turn = this.getRunningTurn(subChatId);
    if (!turn) this.#settleInterruptedTurn(subChatId);
    const answer = turn?.readAnswer?.();
    if (!turn || !answer) return null;
    const pendingInteractions = this.#deps.interactions.snapshot(subChatId);
    return { ...answer, identityScope: turn.identityScope, pendingInteractions };
  }

  waitForTurnCompletion(subChatId: string, turnId: string, timeoutMs?: number): Promise<boolean> {
    return this.#deps.turns.waitForTurnCompletion(subChatId, turnId, timeoutMs);
  }

  waitForInputReady(
    subChatId: string,
    ownerRunId?: string,
    signal?: AbortSignal,
  ): Promise<boolean> {
    return this.#deps.turns.waitForInputReady(subChatId, ownerRunId, signal);
  }

  beginPendingTaskTransition(subChatId: string, ownerRunId?: string): Dispose {
    return this.#deps.turns.beginPendingTaskTransition(subChatId, ownerRunId);
  }

  /** Checks an input, gives it its id and source, and passes it through the registered acceptors. */
  acceptTurnInput(params: SubmittedTurnInput, source: string | undefined): TurnInputParams {
    const { latency, extensions } = this.#deps;
    if (!checkSubChatIdentityAccess(params.subChatId, getChatIdentityScope(), params.chatId)) {
      throw new CodedError('SUB_CHAT_NOT_FOUND');
    }
    extensions.assertAllowed('submit-message', params.subChatId);
    assertApprovedAnnotationSubmission(params);
    const identified: TurnInputParams = identifyTurnInput(params, source);
    const { userMessageId: inputId, subChatId } = identified;
    const receivedAtMs = Date.now();
    const queuedAtMs = this.getRunningTurn(subChatId) && receivedAtMs;
    latency.noteTurnInputReceived({ inputId, subChatId, receivedAtMs, queuedAtMs });
    const prepared = [prepareWorkbenchSubmission, prepareBuiltinWorkbenchSubmission].reduce(
      (input, prepare) => prepare(input, source),
      identified,
    );
    return extensions.inputAcceptors.all.reduce((input, accept) => accept(input), prepared);
  }

  /** Stores the input in the queue and starts it if nothing is ahead of it. A repeated submission counts once. */
  async submitPersistentInput(
    input: TurnInputParams,
    { requestDigest, source, mode, deliveryPolicy, beforeCommit }: PersistentSubmission,
  ): Promise<SubmittedMessage> {
    const { inputs, dispatcher } = this.#deps;
    const params = this.acceptTurnInput(input, source);
    const { subChatId, userMessageId } = params;
    return this.#submitSerially(params, async () => {
      beforeCommit?.();
      inputs.submit({ params, requestDigest, source, deliveryPolicy });
      dispatcher.processNextInQueue(subChatId);
      dispatcher.broadcastQueueState(subChatId);
      const queued = inputs.getSubmission(userMessageId)?.state === 'queued';
      this.trackWorkbenchSubmission(params, queued);
      const shouldSteer = (mode ?? inputs.getSnapshot(subChatId).followUpMode) === 'steer';
      if (queued && shouldSteer) await dispatcher.runner.steer(subChatId, userMessageId);
      return { queued, queueItemId: userMessageId };
    });
  }

  trackWorkbenchSubmission(params: TurnInputParams, queued: boolean): void {
    this.#deps.workbenchSubmissions.track(params, queued);
  }

  /** Starts a turn immediately. Throws `SESSION_BUSY` if anything is running or queued. */
  async submitExclusive(
    input: SubmittedTurnInput,
    options?: TurnExecutionOptions,
  ): Promise<RunningTurn> {
    const { inputs, dispatcher } = this.#deps;
    const { subChatId } = input;
    businessAdmission.assertTaskExecutionAvailable();
    const params = this.acceptTurnInput(input, input.callerContext?.source);
    if (this.hasPendingExecution(subChatId)) throw new CodedError('SESSION_BUSY');
    return this.#submitSerially(params, () => {
      const isQueueEmpty = inputs.getSnapshot(subChatId).items.length === 0;
      const turn = isQueueEmpty ? dispatcher.executeNow(params, options) : undefined;
      if (!turn) throw new CodedError('SESSION_BUSY');
      return turn;
    });
  }

  /** Runs `work` only if nothing is running or queued, and keeps turns from starting meanwhile. */
  runIfIdle<Result>(
    subChatId: string,
    work: () => Result | Promise<Result>,
  ): Promise<{ ran: false } | { ran: true; result: Result }> {
    const { inputs, turns, dispatcher } = this.#deps;
    return dispatcher.runSubChatSerial(subChatId, async () => {
      const hasQueued = inputs.getSnapshot(subChatId).items.some(({ state }) => state === 'queued');
      if (hasQueued || turns.getExecutionEnvironmentState(subChatId).type !== 'idle') {
        return { ran: false };
      }
      const unlock = turns.lock(subChatId);
      try {
        return { ran: true, result: await work() };
      } finally {
        unlock();
        dispatcher.processNextInQueue(subChatId);
      }
    });
  }

  /** Aborts the running turn without waiting for it to stop. */
  cancel(
    subChatId: string,
    reason: 'system',
    { error, taskStatus = 'cancelled' }: Partial<TurnStop> = {},
  ): void {
    assertSubChatIdentityAccess(subChatId);
    const turn = this.getRunningTurn(subChatId);
    if (!turn) return;
    const log = conversationLogger(this.#deps.log, subChatId, turn.hostTurnId);
    log.info('Cancelling turn', { reason, taskStatus });
    turn.stop({ taskStatus, error });
  }

  /** Stops the turn, pauses the queue and resolves once the agent has stopped. Returns false if no such turn runs. */
  async stopByUser(
    subChatId: string,
    guard?: StopGuard,
    beforeStop?: () => void,
  ): Promise<boolean> {
    const { inputs, dispatcher, volatileAgentTurns } = this.#deps;
    assertSubChatIdentityAccess(subChatId);
    guard?.check?.();
    const turn = this.getRunningTurn(subChatId);
    if (!turn || (guard && turn.hostTurnId !== guard.hostTurnId)) return false;
    beforeStop?.();
    volatileAgentTurns.pause(subChatId);
    if (inputs.pauseForUserStop(subChatId)) dispatcher.broadcastQueueState(subChatId);
    turn.stop({ taskStatus: 'cancelled', isByUser: true });
    await turn.completion;
    return true;
  }

  /** Stops all work, or only that of `owner`, and keeps new turns from starting until `release` is called. */
  async stopTaskAndWait(
    subChatId: string,
    owner?: { ownerRunId: string; failureReason: string },
  ): Promise<{ release: (resume?: boolean) => void }> {
    const { turns, dispatcher, volatileAgentTurns } = this.#deps;
    assertSubChatIdentityAccess(subChatId);
    const listWork = () =>
      [turns.get(subChatId) ?? [], turns.listTransitions(subChatId)]
        .flat()
        .filter(({ ownerRunId }) => !owner || ownerRunId === owner.ownerRunId);
    if (owner && listWork().length === 0) return { release: () => {} };
    const unlock = turns.lock(subChatId);
    if (owner) volatileAgentTurns.pause(subChatId);
    else turns.releaseControlTurn(subChatId);
    for (let work = listWork(); work.length > 0; work = listWork()) {
      const turn = turns.get(subChatId);
      if (turn && work.includes(turn)) {
        turn.stop({ taskStatus: owner ? 'failed' : 'cancelled', error: owner?.failureReason });
      }
      await Promise.all(work.map(({ completion }) => completion));
    }
    return {
      release: (resume = true) => {
        unlock();
        if (resume) dispatcher.processNextInQueue(subChatId);
      },
    };
  }

  /** Stops all work before a deletion. Call `finalize` once it has succeeded and `rollback` if it has failed. */
  async stopTaskForDelete(subChatId: string): Promise<{
    finalize: (options?: { permanentlyDeleted?: boolean }) => void;
    rollback: () => void;
  }> {
    const { inputs, volatileAgentTurns, outcomes } = this.#deps;
    const scope = getChatIdentityScope();
    const { release } = await this.stopTaskAndWait(subChatId);
    return {
      finalize: ({ permanentlyDeleted = false } = {}) => {
        try {
          assertLocalIdentityScope(scope);
          if (!permanentlyDeleted) inputs.holdInTrash(subChatId);
          volatileAgentTurns.clear(subChatId);
          outcomes.settle({ type: 'input.discarded' }, (input) => input.subChatId === subChatId);
        } finally {
          release(false);
        }
      },
      rollback: () => release(),
    };
  }

  /** Starts the next waiting input of each conversation in the task, after a guard has changed its verdict. */
  operationControlChanged(chatId: string): void {
    for (const { id } of listConversationsOfChats([chatId])) {
      assertSubChatIdentityAccess(id, getChatIdentityScope(), chatId);
      this.#deps.dispatcher.processNextInQueue(id);
    }
  }

  /** Marks the answers that a crash cut off as interrupted, so that they do not appear to be running. */
  settleInterruptedTurns(): void {
    for (const subChatId of listStreamingSubChats()) {
      if (!this.isTaskRunning(subChatId)) this.#settleInterruptedTurn(subChatId);
    }
  }

  /** Interrupts every turn and waits until the partial answers are stored. */
  async dispose(): Promise<void> {
    const { turns, outcomes } = this.#deps;
    turns.isCleaningUp = true;
    const running = turns.all;
    for (const turn of running) turn.stop({ taskStatus: 'interrupted' });
    await Promise.all(running.map(({ completion }) => completion));
    outcomes.settle({ type: 'input.deferred' }, () => true);
  }

  /** Runs `submit` after the conversation's earlier operations. The input's attachments are pending meanwhile. */
  async #submitSerially<Result>(
    params: TurnInputParams,
    submit: () => Result | Promise<Result>,
  ): Promise<Result> {
    const message = toAttachingMessage(params);
    const release = this.#attachments.registerPendingLocalFileAttachments(message);
    try {
      return await this.#deps.dispatcher.runSubChatSerial(params.subChatId, submit);
    } finally {
      release();
    }
  }

  #settleInterruptedTurn(subChatId: string): void {
    if (settleInterruptedTurn(subChatId)) this.#deps.inputs.pauseForFailedTurn(subChatId);
  }
}
