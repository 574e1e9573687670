import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { requireChatIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { isInTrash } from '#main/lib/data/chats/chat-records.ts';
import { notifyManagedConversationChanged } from '#main/lib/data/chats/core/conversation-changes.ts';
import { assertSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { publishConversationFact } from '#main/lib/data/session-history/conversation-facts.ts';
import type { TurnInputRepository } from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import { t } from '#main/lib/desktop/language.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { conversationLogger } from '#shared/bound-logger.ts';
import type { TerminalAgentTurnEvent } from '#shared/chat-session/agent-turn-events.ts';
import type { TurnInputQueueItem } from '#shared/chat-session/turn-queue.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import { isSameIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { TurnExecutionOptions } from './execution-options.ts';
import type { ChatWindowBroadcast } from '../fan-out/window-broadcast.ts';
import type { FailedWrites } from '../recovery/failed-writes.ts';
import type { AgentTurnEventStream } from '../turn-events/agent-turn-event-stream.ts';
import type { TurnExtensions } from './turn-extensions.ts';
import type { TurnInputLatencyTracker } from './input-latency.ts';
import { settleInterruptedTurn } from './interrupted-turn.ts';
import { captureForkExecution } from './fork-execution.ts';
import { RunningTurn, type RunningTurnInput } from './running-turn.ts';
import type { RunningTurns } from './running-turns.ts';
import type { StartFailures } from './start-failures.ts';
import type { TurnOutcomes } from './turn-outcomes.ts';
import { UNRESOLVED_TURN_POLICY } from './turn-policies.ts';
import type { VolatileAgentTurns } from './volatile-agent-turns.ts';

export interface TurnRunner {
  /** Resolves when all work of the turn has stopped. Rejects only if the turn could not start. */
  executeTask(
    turn: RunningTurn,
    params: TurnInputParams,
    options: TurnExecutionOptions,
  ): Promise<void>;
  /** Offers a queued input to the running turn. Returns false if the input keeps waiting. */
  steer(subChatId: string, inputId: string): Promise<boolean>;
}

interface Deps {
  inputs: Pick<
    TurnInputRepository,
    | 'getSubmission'
    | 'getSnapshot'
    | 'getParams'
    | 'claimNext'
    | 'pauseForFailedTurn'
    | 'requestResume'
    | 'markStartFailed'
  >;
  turns: RunningTurns;
  volatileAgentTurns: Pick<VolatileAgentTurns, 'take' | 'pause'>;
  startFailures: Pick<StartFailures, 'settleExecutionStartFailure' | 'settleStoppedFirstTurn'>;
  extensions: Pick<TurnExtensions, 'canStartQueuedSessionTurn'>;
  outcomes: Pick<TurnOutcomes, 'settle'>;
  latency: Pick<TurnInputLatencyTracker, 'noteTurnInputDispatched' | 'find'>;
  events: Pick<AgentTurnEventStream, 'begin' | 'complete' | 'fail' | 'cancel'>;
  windows: Pick<ChatWindowBroadcast, 'broadcastToAllWindows'>;
  failedWrites: Pick<FailedWrites, 'add'>;
  log: CategoryLogger;
}

/** Starts turns one at a time per conversation, announces their start and end, and moves the queue on. */
export class TurnDispatcher {
  readonly #deps: Deps;
  readonly #subChatOperations = new KeyedMutex();
  #runner: TurnRunner | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  setRunner(runner: TurnRunner): void {
    this.#runner = runner;
  }

  get runner(): TurnRunner {
    if (!this.#runner) throw new Error('Chat runner is not configured');
    return this.#runner;
  }

  /** Runs `work` after the conversation's earlier operations, as the calling identity. Throws `CHAT_IN_TRASH`. */
  runSubChatSerial<Result>(
    subChatId: string,
    work: () => Result | Promise<Result>,
  ): Promise<Result> {
    const scope = requireChatIdentityScope();
    assertSubChatIdentityAccess(subChatId);
    return this.#subChatOperations.run(subChatId, () => {
      if (isInTrash(subChatId)) throw new CodedError('CHAT_IN_TRASH');
      return runWithChatIdentityScope(scope, work);
    });
  }

  hasPendingOperation(subChatId: string): boolean {
    return this.#subChatOperations.isBusy(subChatId);
  }

  hasRunnableInput(subChatId: string): boolean {
    const { items } = this.#deps.inputs.getSnapshot(subChatId);
    return items.some(({ state, blockedByPause }) => state === 'queued' && !blockedByPause);
  }

  /** Starts the next waiting input if the conversation is free. Durable inputs go before application turns. */
  processNextInQueue(subChatId: string): void {
    const { turns, inputs, volatileAgentTurns } = this.#deps;
    if (!turns.isFree(subChatId)) return;
    if (businessAdmission.isTaskExecutionBlocked()) {
      void this.#processQueueWhenAdmitted(subChatId);
      return;
    }
    const item = inputs.claimNext(subChatId, this.#deps.extensions.canStartQueuedSessionTurn);
    if (item) {
      this.dispatchClaimedQueuedInput(subChatId, item);
      return;
    }
    const next = volatileAgentTurns.take(subChatId);
    if (next) this.executeNow(next.params, next.options);
  }

  dispatchClaimedQueuedInput(subChatId: string, { id, source }: TurnInputQueueItem): void {
    const params = this.#deps.inputs.getParams(id, subChatId);
    if (params) this.executeNow({ ...params, turnInputId: id, turnInputSource: source });
  }

  /** Starts a turn for the input. Returns undefined if the conversation is not free. */
  executeNow(params: TurnInputParams, options: TurnExecutionOptions = {}): RunningTurn | undefined {
    const { runner } = this;
    const { chatId, subChatId, userMessageId, mode, callerContext, ownerRunId } = params;
    const source = params.turnInputSource ?? 'system';
    const input = { chatId, subChatId, mode, callerContext, ownerRunId, source };
    return this.startTurn(input, async (turn) => {
      const { latency } = this.#deps;
      const dispatchedAtMs = Date.now();
      latency.noteTurnInputDispatched({ inputId: userMessageId, subChatId, dispatchedAtMs });
      const note = latency.find(userMessageId);
      const waitedMs = note && dispatchedAtMs - note.receivedAtMs;
      const log = conversationLogger(this.#deps.log, subChatId, turn.hostTurnId);
      log.info('Turn started', { source, waitedMs });
      turn.inputIds.add(userMessageId);
      const isCancelled = turn.stopped?.taskStatus === 'cancelled';
      if (isCancelled && this.#deps.startFailures.settleStoppedFirstTurn(params)) return;
      turn.browserTabs.appendDispatchedBrowserTabs(params.userMessageParts);
      try {
        await runner.executeTask(turn, params, options);
      } catch (error) {
        turn.failure ??= { message: t('chatSession.startFailed') };
        if (ownerRunId) this.#deps.volatileAgentTurns.pause(subChatId);
        try {
          if (error instanceof LocalIdentityError) throw error;
          this.#deps.startFailures.settleExecutionStartFailure(params, error);
        } finally {
          options.onStartFailed?.(error);
        }
      }
    });
  }

  /** Registers a turn and calls `work` synchronously. Returns undefined if the conversation is not free. */
  startTurn(
    input: Omit<RunningTurnInput, 'identityScope'>,
    work: (turn: RunningTurn) => Promise<void>,
  ): RunningTurn | undefined {
    const { turns, events } = this.#deps;
    const { chatId, subChatId, policy = UNRESOLVED_TURN_POLICY } = input;
    businessAdmission.assertTaskExecutionAvailable();
    if (!turns.isFree(subChatId)) return undefined;
    settleInterruptedTurn(subChatId);
    const execution = captureForkExecution(subChatId);
    const turn = new RunningTurn({ ...input, policy, identityScope: requireChatIdentityScope() });
    // Listeners of "turn.started" may already wait for the completion.
    let run = (_work: Promise<void>): void => {};
    turn.completion = new Promise((resolve) => (run = resolve));
    turns.add(turn);
    notifyManagedConversationChanged(chatId, 'updated', subChatId);
    this.#publishStatus(subChatId);
    run(
      businessAdmission.runTask(() => {
        events.begin(subChatId, turn.hostTurnId, execution);
        return this.#completeRunningTurn(turn, work(turn));
      }),
    );
    return turn;
  }

  /** Sends the queue to the windows, and tells the callers whose inputs were removed from it. */
  broadcastQueueState(subChatId: string): void {
    const { inputs, windows, outcomes } = this.#deps;
    outcomes.settle(
      { type: 'input.discarded' },
      (input) =>
        input.subChatId === subChatId && inputs.getSubmission(input.inputId)?.state === 'removed',
    );
    windows.broadcastToAllWindows('chat:queue-changed', inputs.getSnapshot(subChatId));
    this.#publishStatus(subChatId);
  }

  #publishStatus(subChatId: string): void {
    const { inputs, turns } = this.#deps;
    publishConversationFact(subChatId, () => {
      const { paused, items } = inputs.getSnapshot(subChatId);
      const status = turns.isFree(subChatId) ? 'idle' : 'running';
      return { kind: 'status', status, queue: { paused, count: items.length } };
    });
  }

  async #processQueueWhenAdmitted(subChatId: string): Promise<void> {
    try {
      await businessAdmission.whenTaskExecutionAvailable();
      await this.runSubChatSerial(subChatId, () => {
        this.processNextInQueue(subChatId);
        this.broadcastQueueState(subChatId);
      });
    } catch (error) {
      const log = conversationLogger(this.#deps.log, subChatId);
      log.warn('Failed to resume task queue', { error: errorMessage(error) });
    }
  }

  async #completeRunningTurn(turn: RunningTurn, work: Promise<void>): Promise<void> {
    const { subChatId, hostTurnId, identityScope } = turn;
    const { turns, outcomes, failedWrites } = this.#deps;
    const log = conversationLogger(this.#deps.log, subChatId, hostTurnId);
    try {
      await work;
    } catch (error) {
      turn.failure ??= { message: errorMessage(error) };
      log.warn('Failed to settle turn', { error: errorMessage(error) });
    }
    turns.remove(turn);
    const outcome = this.#emitTerminalEvent(turn) ?? { type: 'turn.cancelled', turnId: hostTurnId };
    outcomes.settle(outcome, ({ inputId }) => turn.inputIds.has(inputId));
    const revision = turns.getExecutionEnvironmentRevision(subChatId);
    try {
      this.#moveQueueOn(turn);
    } catch (error) {
      log.warn('Failed to start the next queued input', { error: errorMessage(error) });
      failedWrites.add(identityScope, (scope) => {
        // If the user signed out mid-turn, the next sign-in has dealt with the queue.
        if (!isSameIdentityScope(scope, identityScope)) return;
        // The end of a later turn moves the queue on itself.
        if (turns.getExecutionEnvironmentRevision(subChatId) !== revision) return;
        for (const id of turn.inputIds) {
          this.#deps.inputs.markStartFailed(id, t('chatSession.startFailed'));
        }
        this.#moveQueueOn(turn);
      });
    }
  }

  #moveQueueOn(turn: RunningTurn): void {
    const { chatId, subChatId } = turn;
    notifyManagedConversationChanged(chatId, 'updated', subChatId);
    this.#pauseOrResumeQueue(turn);
    this.processNextInQueue(subChatId);
    this.broadcastQueueState(subChatId);
  }

  #emitTerminalEvent(turn: RunningTurn): TerminalAgentTurnEvent | undefined {
    const { events } = this.#deps;
    const { subChatId, finalStatus, failure, stopped } = turn;
    if (finalStatus === 'completed') return events.complete(subChatId, turn.engineSessionId);
    if (finalStatus !== 'failed') return events.cancel(subChatId);
    return events.fail(subChatId, failure ?? { message: stopped?.error ?? 'The turn failed' });
  }

  /** After a failure the user's queued messages wait until a later turn succeeds or the user resumes them. */
  #pauseOrResumeQueue({ subChatId, finalStatus, failure }: RunningTurn): void {
    const { inputs } = this.#deps;
    if (failure || finalStatus === 'failed' || finalStatus === 'interrupted') {
      inputs.pauseForFailedTurn(subChatId);
    } else if (finalStatus === 'completed') {
      const { pauseReason, items } = inputs.getSnapshot(subChatId);
      // The user sees no notice to the agent, and so cannot resume a queue that holds nothing else.
      const holdsMessage = items.some((item) => item.blockedByPause && !item.hiddenFromUserQueue);
      const mayResume = pauseReason === 'turn_failed' || !holdsMessage;
      if (pauseReason && mayResume) inputs.requestResume(subChatId);
    }
  }
}
