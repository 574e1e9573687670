import { notifyConversationChanged } from '#main/lib/data/chats/conversation-changes.ts';
import { requireChatIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { isInTrash } from '#main/lib/data/chats/chat-records.ts';
import {
  assertSubChatIdentityAccess,
  checkSubChatIdentityAccess,
} from '#main/lib/data/ownership.ts';
import type { TurnInputRepository } from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import type { TrackingService } from '#main/lib/observability/tracking-service.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import type { SubmittedMessage } from '#shared/chat-session/submit-message.ts';
import type { StreamingSnapshot } from '#shared/chat-session/window-events.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { TurnInputSource } from '#shared/turn-inputs.ts';
import type { ChatWindowBroadcast } from '../fan-out/window-broadcast.ts';
import type { DefaultRuntimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import { listStreamingSubChats, settleInterruptedTurn } from './interrupted-turn.ts';
import { holdOrReleaseQueue, settleExecutionStartFailure } from './queue-settlement.ts';
import { RunningTurn, type RunningTurnInput } from './running-turn.ts';
import { type RunningTaskInfo, RunningTurns } from './running-turns.ts';
import { describeSessions, type SessionDiagnostics } from './session-diagnostics.ts';

/** Settles when nothing of the turn runs any more. Rejects when the turn could not begin. */
export type TurnWork = (turn: RunningTurn) => Promise<void>;

interface Deps {
  inputs: Pick<
    TurnInputRepository,
    | 'submit'
    | 'getSubmission'
    | 'getSnapshot'
    | 'getQueueCounts'
    | 'getParams'
    | 'claimNext'
    | 'pauseForUserStop'
    | 'pauseForFailedTurn'
    | 'requestResume'
    | 'clear'
    | 'markStartFailed'
  >;
  windows: Pick<ChatWindowBroadcast, 'broadcastToAllWindows'>;
  interactions: Pick<DefaultRuntimeInteractionCoordinator, 'snapshot'>;
  executeTask: (turn: RunningTurn, params: TurnInputParams) => Promise<void>;
  /** Lets a waiting message join the running turn, if it can. */
  steer: (subChatId: string, inputId: string) => Promise<boolean>;
  tracking: Pick<TrackingService, 'track'>;
  log: CategoryLogger;
}

/** Where every input becomes a turn: one at a time in each conversation, in the order of its queue. */
export class ChatSessionService {
  readonly #deps: Deps;
  readonly #runningTurns = new RunningTurns();
  readonly #operations = new KeyedMutex();
  #isCleaningUp = false;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  isTaskRunning(subChatId: string): boolean {
    return this.#runningTurns.get(subChatId) !== undefined;
  }

  getRunningTurn(subChatId: string): RunningTurn | undefined {
    return this.#runningTurns.get(subChatId);
  }

  /** Whether a turn may begin. */
  isFree(subChatId: string): boolean {
    return this.getExecutionEnvironmentState(subChatId).type === 'idle';
  }

  /** Whether the place in which the conversation's commands run may be changed. */
  getExecutionEnvironmentState(
    subChatId: string,
  ): { type: 'idle' | 'pending' } | { type: 'turn'; turnId: string } {
    const turn = this.#runningTurns.get(subChatId);
    const isLocked = this.#isCleaningUp || this.#runningTurns.isLocked(subChatId);
    if (isLocked || turn?.stopped) return { type: 'pending' };
    return turn ? { type: 'turn', turnId: turn.hostTurnId } : { type: 'idle' };
  }

  /** Whether anything runs, is about to, or waits for its turn. */
  hasPendingExecution(subChatId: string): boolean {
    const { items } = this.#deps.inputs.getSnapshot(subChatId);
    return (
      !this.isFree(subChatId) ||
      this.#operations.isBusy(subChatId) ||
      items.some(({ state, blockedByPause }) => state === 'queued' && !blockedByPause)
    );
  }

  getRunningTaskIds(): string[] {
    return this.#runningTurns.getRunningTaskIds();
  }

  getRunningTaskInfo(subChatId: string): RunningTaskInfo | null {
    return this.#runningTurns.getRunningTaskInfo(subChatId);
  }

  getDiagnostics(): SessionDiagnostics {
    return describeSessions(this.#runningTurns.all, this.#deps.inputs.getQueueCounts());
  }

  waitForTurnCompletion(subChatId: string, hostTurnId: string, timeout?: number): Promise<boolean> {
    return this.#runningTurns.waitForTurnCompletion(subChatId, hostTurnId, timeout);
  }

  /** For a page that opens the conversation; null when no answer is being written. */
  getSnapshot(subChatId: string): StreamingSnapshot | null {
    assertSubChatIdentityAccess(subChatId);
    const turn = this.#runningTurns.get(subChatId);
    if (!turn) this.#settleInterruptedTurn(subChatId);
    const answer = turn?.readAnswer?.();
    if (!answer) return null;
    return { ...answer, pendingInteractions: this.#deps.interactions.snapshot(subChatId) };
  }

  /** What a crash has cut off must not look as if it were running. */
  settleInterruptedTurns(): void {
    for (const subChatId of listStreamingSubChats()) {
      if (!this.isTaskRunning(subChatId)) this.#settleInterruptedTurn(subChatId);
    }
  }

  /** Work of one conversation in the order it was asked for, as the identity that asked. None in the trash. */
  runSubChatSerial<Result>(
    subChatId: string,
    work: () => Result | Promise<Result>,
  ): Promise<Result> {
    const scope = requireChatIdentityScope();
    assertSubChatIdentityAccess(subChatId);
    return this.#operations.run(subChatId, () => {
      if (isInTrash(subChatId)) throw new CodedError('CHAT_IN_TRASH');
      return runWithChatIdentityScope(scope, work);
    });
  }

  /** Puts the input into the queue, and starts it if nothing is before it. The same input counts once. */
  submitPersistentInput(
    params: TurnInputParams,
    submission: { requestDigest: string; source: TurnInputSource },
  ): Promise<SubmittedMessage> {
    const { chatId, subChatId, userMessageId } = params;
    if (!checkSubChatIdentityAccess(subChatId, chatId)) throw new CodedError('SUB_CHAT_NOT_FOUND');
    return this.runSubChatSerial(subChatId, async () => {
      const { inputs, steer } = this.#deps;
      inputs.submit({ params, ...submission });
      this.processNextInQueue(subChatId);
      this.broadcastQueueState(subChatId);
      const queued = inputs.getSubmission(userMessageId)?.state === 'queued';
      const { followUpMode } = inputs.getSnapshot(subChatId);
      if (queued && followUpMode === 'steer') await steer(subChatId, userMessageId);
      return { queued, queueItemId: userMessageId };
    });
  }

  /** For whoever cannot wait: fails with "SESSION_BUSY" unless nothing runs and nothing waits. */
  submitExclusive(params: TurnInputParams): Promise<void> {
    const { subChatId } = params;
    return this.runSubChatSerial(subChatId, () => {
      businessAdmission.assertTaskExecutionAvailable();
      const isBusy = this.#deps.inputs.getSnapshot(subChatId).items.length > 0;
      if (isBusy || !this.startInput(params)) throw new CodedError('SESSION_BUSY');
    });
  }

  /** No turn begins meanwhile. */
  runIfIdle<Result>(
    subChatId: string,
    work: () => Result | Promise<Result>,
  ): Promise<{ ran: false } | { ran: true; result: Result }> {
    return this.runSubChatSerial(subChatId, async () => {
      const { items } = this.#deps.inputs.getSnapshot(subChatId);
      if (!this.isFree(subChatId) || items.some(({ state }) => state === 'queued')) {
        return { ran: false };
      }
      const { release } = await this.stopTaskAndWait(subChatId);
      try {
        return { ran: true, result: await work() };
      } finally {
        release();
      }
    });
  }

  processNextInQueue(subChatId: string): void {
    if (!this.isFree(subChatId)) return;
    if (businessAdmission.isTaskExecutionBlocked()) {
      void this.#processQueueLater(subChatId);
      return;
    }
    const item = this.#deps.inputs.claimNext(subChatId);
    if (item) this.startClaimedInput(subChatId, item.id);
  }

  /** For an input that was taken out of the queue while the conversation is free. */
  startClaimedInput(subChatId: string, inputId: string): void {
    const params = this.#deps.inputs.getParams(inputId, subChatId);
    if (params) this.startInput(params);
  }

  /** False when the conversation is not free. */
  startInput(params: TurnInputParams): boolean {
    return this.startTurn(params, async (turn) => {
      try {
        await this.#deps.executeTask(turn, params);
      } catch (error) {
        settleExecutionStartFailure(params, error, this.#deps);
        this.broadcastQueueState(params.subChatId);
      }
    });
  }

  /** False when the conversation is not free. The work begins before this returns. */
  startTurn(input: Omit<RunningTurnInput, 'identityScope'>, work: TurnWork): boolean {
    const { subChatId } = input;
    businessAdmission.assertTaskExecutionAvailable();
    if (!this.isFree(subChatId)) return false;
    settleInterruptedTurn(subChatId);
    const turn = new RunningTurn({ ...input, identityScope: requireChatIdentityScope() });
    this.#runningTurns.add(turn);
    notifyConversationChanged({ chatId: turn.chatId, subChatId, type: 'updated' });
    turn.completion = businessAdmission.runTask(() => this.#complete(turn, work(turn)));
    return true;
  }

  /**
   * Settles when the agent has really stopped. What waits stays in the queue until the user resumes it.
   * False when nothing runs, or when it is another turn than the one that the user saw.
   */
  async stopByUser(subChatId: string, turnId?: string): Promise<boolean> {
    assertSubChatIdentityAccess(subChatId);
    const turn = this.#runningTurns.get(subChatId);
    if (!turn || (turnId !== undefined && turn.hostTurnId !== turnId)) return false;
    if (this.#deps.inputs.pauseForUserStop(subChatId)) this.broadcastQueueState(subChatId);
    turn.stop({ taskStatus: 'cancelled' });
    await turn.completion;
    return true;
  }

  /** Nothing runs in the conversation and nothing begins there until the release. */
  async stopTaskAndWait(subChatId: string): Promise<{ release: (resume?: boolean) => void }> {
    assertSubChatIdentityAccess(subChatId);
    const unlock = this.#runningTurns.lock(subChatId);
    const turn = this.#runningTurns.get(subChatId);
    turn?.stop({ taskStatus: 'cancelled' });
    await turn?.completion;
    return {
      release: (resume = true) => {
        unlock();
        if (resume) this.processNextInQueue(subChatId);
      },
    };
  }

  /** Like `stopTaskAndWait`, for a conversation that is about to go. */
  async stopTaskForDelete(subChatId: string): Promise<{
    finalize: (options?: { permanentlyDeleted?: boolean }) => void;
    rollback: () => void;
  }> {
    const { release } = await this.stopTaskAndWait(subChatId);
    return {
      finalize: ({ permanentlyDeleted = false } = {}) => {
        try {
          if (!permanentlyDeleted) this.#deps.inputs.clear(subChatId);
        } finally {
          release(false);
        }
      },
      rollback: release,
    };
  }

  broadcastQueueState(subChatId: string): void {
    const { inputs, windows } = this.#deps;
    windows.broadcastToAllWindows('chat:queue-changed', inputs.getSnapshot(subChatId));
  }

  /** Ends every turn, so that its answer is stored as far as it got. */
  async dispose(): Promise<void> {
    this.#isCleaningUp = true;
    const turns = this.#runningTurns.all;
    for (const turn of turns) turn.stop({ taskStatus: 'interrupted' });
    await Promise.all(turns.map(({ completion }) => completion));
  }

  #settleInterruptedTurn(subChatId: string): void {
    if (settleInterruptedTurn(subChatId)) this.#deps.inputs.pauseForFailedTurn(subChatId);
  }

  async #processQueueLater(subChatId: string): Promise<void> {
    try {
      await businessAdmission.whenTaskExecutionAvailable();
      await this.runSubChatSerial(subChatId, () => {
        this.processNextInQueue(subChatId);
        this.broadcastQueueState(subChatId);
      });
    } catch (error) {
      const facts = { subChat: subChatId.slice(-8), error: errorMessage(error) };
      this.#deps.log.warn('Failed to resume task queue', facts);
    }
  }

  async #complete(turn: RunningTurn, work: Promise<void>): Promise<void> {
    const { chatId, subChatId } = turn;
    const end = (): void => {
      this.#runningTurns.remove(turn);
      notifyConversationChanged({ chatId, subChatId, type: 'updated' });
    };
    try {
      await work.finally(end);
      holdOrReleaseQueue(turn, this.#deps.inputs);
      this.processNextInQueue(subChatId);
      this.broadcastQueueState(subChatId);
    } catch (error) {
      // Only somebody who has signed out meanwhile. What waits is still there when they come back.
      const facts = { subChat: subChatId.slice(-8), error: errorMessage(error) };
      this.#deps.log.warn('The queue stands still', facts);
    }
  }
}
