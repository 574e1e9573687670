import { notifyConversationChanged } from '#main/lib/data/chats/conversation-changes.ts';
import {
  getChatIdentityScope,
  requireChatIdentityScope,
  runWithChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import { isInTrash } from '#main/lib/data/chats/chat-records.ts';
import {
  assertSubChatIdentityAccess,
  checkSubChatIdentityAccess,
} from '#main/lib/data/ownership.ts';
import type { TurnInputRepository } from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import { t } from '#main/lib/desktop/language.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import type { SubmittedMessage } from '#shared/chat-session/submit-message.ts';
import type { StreamingSnapshot } from '#shared/chat-session/window-events.ts';
import { CodedError, errorCode, errorMessage } from '#shared/errors.ts';
import { isSameIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { TurnInputSource } from '#shared/turn-inputs.ts';
import type { ChatWindowBroadcast } from '../fan-out/window-broadcast.ts';
import type { InteractionCoordinator } from '../interactions/interaction-coordinator.ts';
import { listStreamingSubChats, settleInterruptedTurn } from './interrupted-turn.ts';
import { RunningTurn } from './running-turn.ts';

/** Settles when nothing of the turn runs any more. Rejects when the turn could not begin. */
export type TurnWork = (turn: RunningTurn) => Promise<void>;

interface Parts {
  inputs: Pick<
    TurnInputRepository,
    | 'submit'
    | 'getSubmission'
    | 'getSnapshot'
    | 'getParams'
    | 'claimNext'
    | 'pauseForUserStop'
    | 'pauseForFailedTurn'
    | 'requestResume'
    | 'clear'
    | 'markStartFailed'
  >;
  windows: Pick<ChatWindowBroadcast, 'broadcastToAllWindows'>;
  interactions: Pick<InteractionCoordinator, 'snapshot'>;
  executeTask: (turn: RunningTurn, params: TurnInputParams) => Promise<void>;
  /** Lets a waiting message join the running turn, if it can. */
  steer: (subChatId: string, inputId: string) => Promise<boolean>;
  log: CategoryLogger;
}

/** Where every input becomes a turn: one at a time in each conversation, in the order of its queue. */
export class ChatSessionService {
  readonly #parts: Parts;
  readonly #runningTurns = new Map<string, RunningTurn>();
  readonly #operations = new KeyedMutex();
  /** Conversations in which nothing may begin, by how many want that. */
  readonly #taskSubmissionLocks = new Map<string, number>();
  #isCleaningUp = false;

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  isTaskRunning(subChatId: string): boolean {
    return this.#runningTurns.has(subChatId);
  }

  getRunningTurn(subChatId: string): RunningTurn | undefined {
    return this.#runningTurns.get(subChatId);
  }

  /** Whether a turn may begin. */
  isFree(subChatId: string): boolean {
    const isLocked = this.#taskSubmissionLocks.has(subChatId);
    return !this.#isCleaningUp && !isLocked && !this.#runningTurns.has(subChatId);
  }

  /** The conversations that are at work for the identity of the running operation, or for anybody. */
  getRunningTaskIds(): string[] {
    const scope = getChatIdentityScope();
    return [...this.#runningTurns.values()]
      .filter(({ identityScope }) => !scope || isSameIdentityScope(identityScope, scope))
      .map(({ subChatId }) => subChatId);
  }

  /** For a page that opens the conversation; null when no answer is being written. */
  getSnapshot(subChatId: string): StreamingSnapshot | null {
    assertSubChatIdentityAccess(subChatId);
    const turn = this.#runningTurns.get(subChatId);
    if (!turn) this.#settleInterruptedTurn(subChatId);
    const answer = turn?.readAnswer?.();
    if (!answer) return null;
    return { ...answer, pendingInteractions: this.#parts.interactions.snapshot(subChatId) };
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
      const { inputs, steer } = this.#parts;
      inputs.submit({ params, ...submission });
      this.processNextInQueue(subChatId);
      this.broadcastQueueState(subChatId);
      const queued = inputs.getSubmission(userMessageId)?.state === 'queued';
      const { followUpMode } = inputs.getSnapshot(subChatId);
      if (queued && followUpMode === 'steer') await steer(subChatId, userMessageId);
      return { queued, queueItemId: userMessageId };
    });
  }

  processNextInQueue(subChatId: string): void {
    if (!this.isFree(subChatId)) return;
    const item = this.#parts.inputs.claimNext(subChatId);
    if (item) this.startClaimedInput(subChatId, item.id);
  }

  /** For an input that was taken out of the queue while the conversation is free. */
  startClaimedInput(subChatId: string, inputId: string): void {
    const params = this.#parts.inputs.getParams(inputId, subChatId);
    if (params) this.startInput(params);
  }

  /** False when the conversation is not free. */
  startInput(params: TurnInputParams): boolean {
    return this.startTurn(params, async (turn) => {
      try {
        await this.#parts.executeTask(turn, params);
      } catch (error) {
        this.#settleExecutionStartFailure(params, error);
      }
    });
  }

  /** False when the conversation is not free. The work begins before this returns. */
  startTurn(
    input: { chatId: string; subChatId: string; mode?: 'agent' | 'plan' },
    work: TurnWork,
  ): boolean {
    const { subChatId } = input;
    if (!this.isFree(subChatId)) return false;
    settleInterruptedTurn(subChatId);
    const turn = new RunningTurn({ ...input, identityScope: requireChatIdentityScope() });
    this.#runningTurns.set(subChatId, turn);
    notifyConversationChanged({ chatId: turn.chatId, subChatId, type: 'updated' });
    turn.completion = this.#complete(turn, work(turn));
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
    if (this.#parts.inputs.pauseForUserStop(subChatId)) this.broadcastQueueState(subChatId);
    turn.stop({ taskStatus: 'cancelled' });
    await turn.completion;
    return true;
  }

  /** Nothing runs in the conversation and nothing begins there until one of the two is called. */
  async stopTaskForDelete(subChatId: string): Promise<{
    finalize: (options?: { permanentlyDeleted?: boolean }) => void;
    rollback: () => void;
  }> {
    assertSubChatIdentityAccess(subChatId);
    const unlock = this.#lock(subChatId);
    const turn = this.#runningTurns.get(subChatId);
    turn?.stop({ taskStatus: 'cancelled' });
    await turn?.completion;
    return {
      finalize: ({ permanentlyDeleted = false } = {}) => {
        try {
          if (!permanentlyDeleted) this.#parts.inputs.clear(subChatId);
        } finally {
          unlock();
        }
      },
      rollback: () => {
        unlock();
        this.processNextInQueue(subChatId);
      },
    };
  }

  broadcastQueueState(subChatId: string): void {
    const { inputs, windows } = this.#parts;
    windows.broadcastToAllWindows('chat:queue-changed', inputs.getSnapshot(subChatId));
  }

  /** Ends every turn, so that its answer is stored as far as it got. */
  async dispose(): Promise<void> {
    this.#isCleaningUp = true;
    const turns = [...this.#runningTurns.values()];
    for (const turn of turns) turn.stop({ taskStatus: 'interrupted' });
    await Promise.all(turns.map(({ completion }) => completion));
  }

  #lock(subChatId: string): () => void {
    const change = (by: number): void => {
      const count = (this.#taskSubmissionLocks.get(subChatId) ?? 0) + by;
      if (count > 0) this.#taskSubmissionLocks.set(subChatId, count);
      else this.#taskSubmissionLocks.delete(subChatId);
    };
    change(1);
    return () => change(-1);
  }

  /** The input stays in the queue, which waits until the user has seen what is wrong. */
  #settleExecutionStartFailure(
    { subChatId, userMessageId }: TurnInputParams,
    error: unknown,
  ): void {
    const { inputs, windows, log } = this.#parts;
    const message = t('chatSession.startFailed');
    const code = errorCode(error);
    log.error('Queued turn start failed', {
      subChat: subChatId.slice(-8),
      input: userMessageId.slice(-8),
      code,
      error: errorMessage(error),
    });
    inputs.markStartFailed(userMessageId, message, code);
    this.broadcastQueueState(subChatId);
    windows.broadcastToAllWindows('chat:stream-error', {
      subChatId,
      error: message,
      taskStatus: 'failed',
    });
  }

  #settleInterruptedTurn(subChatId: string): void {
    if (settleInterruptedTurn(subChatId)) this.#parts.inputs.pauseForFailedTurn(subChatId);
  }

  /** After a failure the queue waits for the next turn that goes well, or for the user. */
  #holdOrRelease({ subChatId, hasFailed, stopped }: RunningTurn): void {
    const { inputs } = this.#parts;
    if (hasFailed || stopped?.taskStatus === 'interrupted') inputs.pauseForFailedTurn(subChatId);
    else if (!stopped && inputs.getSnapshot(subChatId).pauseReason === 'turn_failed') {
      inputs.requestResume(subChatId);
    }
  }

  async #complete(turn: RunningTurn, work: Promise<void>): Promise<void> {
    const { chatId, subChatId } = turn;
    const end = (): void => {
      this.#runningTurns.delete(subChatId);
      notifyConversationChanged({ chatId, subChatId, type: 'updated' });
    };
    try {
      await work.finally(end);
      this.#holdOrRelease(turn);
      this.processNextInQueue(subChatId);
      this.broadcastQueueState(subChatId);
    } catch (error) {
      // Only somebody who has signed out meanwhile. What waits is still there when they come back.
      const facts = { subChat: subChatId.slice(-8), error: errorMessage(error) };
      this.#parts.log.warn('The queue stands still', facts);
    }
  }
}
