import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import {
  repeatAfterPause,
  runWithChatIdentityScope,
  waitForChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import { resolveCallerSessionNamespace } from '#main/lib/data/chats/chat-records.ts';
import { writeTransaction } from '#main/lib/data/db/database.ts';
import { getAllMessagesBySubChat } from '#main/lib/data/messages/message-lookups.ts';
import { deleteMessageById } from '#main/lib/data/messages/message-writes.ts';
import type { TrackingService } from '#main/lib/observability/tracking-service.ts';
import type { TurnInputRepository } from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { turnServices } from '#main/lib/system/lifecycle/turn-services.ts';
import { untilAborted } from '#shared/async/abort.ts';
import { DisposableStore } from '#shared/async/disposable.ts';
import { conversationLogger } from '#shared/bound-logger.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { hasAgentOutput } from '#shared/messages/message.ts';
import type { SdkUserMessage } from '#shared/model-api/sdk-messages.ts';
import type { MessageDelivery } from '../environment/turn-prepare.ts';
import type { ChatWindowBroadcast } from '../fan-out/window-broadcast.ts';
import type { RuntimeMediaAssetStore } from '../media/runtime-media-asset-store.ts';
import type { ApiErrorOptions } from '../sdk-events/api-error-projection.ts';
import { resolveZezeziziImageInputFailure } from '../sdk-events/image-input-failure.ts';
import { resolveTurnSkillMentions } from '../skill-mentions/turn-skill-mentions.ts';
import type { SessionTitleService } from '../titles/session-title-service.ts';
import type { TurnExtensions } from '../turns/turn-extensions.ts';
import type { ChatSessionService, StopGuard } from '../turns/chat-session-service.ts';
import type { RunningTurn } from '../turns/running-turn.ts';
import type { RunningTurns } from '../turns/running-turns.ts';
import type { TurnDispatcher } from '../turns/turn-dispatcher.ts';
import { resolveTurnPolicy } from '../turns/turn-policies.ts';
import {
  refreshContextUsageAfterCompact,
  refreshContextUsageDetailsInBackground,
} from './context-usage-refresh.ts';
import type { EngineSessions } from './engine-sessions.ts';
import type { TurnExecutionOptions } from '../turns/execution-options.ts';
import { PersistedPromptBlockError } from '../turns/prompt-approval.ts';
import { PromptSubmissionCoordinator } from './prompt-submission-coordinator.ts';
import { readAnswer } from './read-answer.ts';
import type { TurnAnswer } from './turn-answer.ts';
import type { EngineTurn, PassiveTurn, TurnEngines } from '../turns/turn-engine.ts';
import {
  type Execution,
  holdLease,
  listenerOf,
  noteSession,
  releaseResources,
} from './turn-execution.ts';
import { describeTurnFailure } from './turn-failure.ts';
import type { TurnPrompts } from './turn-prompts.ts';
import {
  markReplaced,
  type Question,
  storeQuestion,
  toStreamStartUserMessage,
} from './turn-question.ts';
import { requestSessionTitle } from './turn-title.ts';
import {
  logTurnMetrics,
  refreshModelListForInvalidModelError,
  type TurnCatalog,
  updateSessionHealth,
} from './turn-settlement.ts';

interface Deps {
  sessions: Pick<ChatSessionService, 'cancel' | 'stopByUser'>;
  turns: Pick<RunningTurns, 'whenFree'>;
  dispatcher: Pick<TurnDispatcher, 'startTurn'>;
  inputs: Pick<TurnInputRepository, 'markConsumed'>;
  engines: Pick<TurnEngines, 'release'>;
  engineSessions: Pick<EngineSessions, 'open'>;
  prompts: Pick<TurnPrompts, 'prepare'>;
  createAnswer: (turn: RunningTurn) => TurnAnswer;
  extensions: Pick<TurnExtensions, 'policies' | 'scopes'>;
  approvals: { rejectPendingApprovalsForUserStop(subChatId: string): unknown };
  mediaStore: Pick<RuntimeMediaAssetStore, 'persist'>;
  catalog: TurnCatalog;
  titles: Pick<SessionTitleService, 'nameTask'>;
  apiErrors: ApiErrorOptions;
  tracking: Pick<TrackingService, 'track'>;
  windows: Pick<ChatWindowBroadcast, 'broadcastChatMessagesInvalidated' | 'broadcastToAllWindows'>;
  log: CategoryLogger;
}

/** Runs one turn, from storing the question to the end of the answer. */
export class UnifiedChatExecutor {
  readonly #deps: Deps;
  readonly #promptSubmissions = new PromptSubmissionCoordinator();
  /** An engine keeps this while its conversation is idle. Written inline, it would keep the last answer alive too. */
  readonly #onPassiveTurn = (passive: PassiveTurn): void => void this.#startPassiveTurn(passive);

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Rejects only if the turn could not start. Its input is then still in the queue. */
  async executeScopedTask(
    turn: RunningTurn,
    params: TurnInputParams,
    options: TurnExecutionOptions,
  ): Promise<void> {
    if (!resolveCallerSessionNamespace(turn.chatId, turn.subChatId)) {
      throw new Error('Caller session context unavailable');
    }
    const answer = this.#deps.createAnswer(turn);
    const execution: Execution = { turn, answer, resources: new DisposableStore() };
    let finish = (): void => {};
    const answered = new Promise<void>((resolve) => (finish = resolve));
    try {
      const lease = options.createExecutionLease?.();
      if (lease) holdLease(execution, lease);
      execution.question = this.#begin(params, answer);
      if (execution.question) {
        const { titles } = this.#deps;
        void requestSessionTitle(params, execution.question, { titles, answered, log: answer.log });
      }
      await this.#run(execution, () => this.#submit(execution, params, options));
    } finally {
      finish();
      await releaseResources(execution);
    }
  }

  /** Stops the turn for the user and resolves once it has stopped. Returns false if no such turn is running. */
  stopTaskByUser(subChatId: string, guard?: StopGuard, beforeStop?: () => void): Promise<boolean> {
    return this.#deps.sessions.stopByUser(subChatId, guard, () => {
      beforeStop?.();
      this.#promptSubmissions.cancel(subChatId);
      this.#deps.approvals.rejectPendingApprovalsForUserStop(subChatId);
    });
  }

  /** Cancels the turn on behalf of the system. With an error text, the turn ends as failed and shows that text. */
  abortTask(subChatId: string, error?: string): void {
    this.#deps.sessions.cancel(subChatId, 'system', error ? { error, taskStatus: 'failed' } : {});
    this.#promptSubmissions.cancel(subChatId);
  }

  /** Moves the input into the history and reserves the answer in one transaction, so a failure leaves neither. */
  #begin(params: TurnInputParams, answer: TurnAnswer): Question | undefined {
    const { inputs, windows } = this.#deps;
    const question = writeTransaction(() => {
      const stored = params.controlAction ? undefined : storeQuestion(params);
      answer.reserve();
      inputs.markConsumed(params.userMessageId);
      return stored;
    });
    if (question?.isRepeated) {
      windows.broadcastChatMessagesInvalidated({
        subChatIds: [params.subChatId],
        reason: 'replay',
      });
    }
    answer.begin(question ? [toStreamStartUserMessage(question.message)] : []);
    return question;
  }

  async #submit(
    execution: Execution,
    params: TurnInputParams,
    { userPromptSubmitHooks: hooks = [] }: TurnExecutionOptions,
  ): Promise<EngineTurn> {
    const { extensions, engineSessions, prompts } = this.#deps;
    const { turn, answer, question } = execution;
    // They take part in the policy.
    await untilAborted(turnServices.whenStarted(), turn.signal);
    // What the end of the sign-in interrupts from here on is repeated when the user is back.
    const resolvePolicy = () =>
      untilAborted(resolveTurnPolicy(turn, extensions.policies.all), turn.signal);
    turn.policy = await repeatAfterPause(turn.identityScope, resolvePolicy, turn.signal);
    await this.#enterScopes(execution, params);
    const openSession = () =>
      engineSessions.open(turn, {
        params,
        answer,
        questionSequence: question?.message.sequence,
        onPassiveTurn: this.#onPassiveTurn,
      });
    const opened = await repeatAfterPause(turn.identityScope, openSession, turn.signal);
    const { session, cwd, route } = opened;
    noteSession(execution, opened);
    const forgetEarlierTurn = async (): Promise<void> => {
      if (!question?.isRepeated) return;
      await session.rewind?.(params.replay?.engineUserId ?? question.message.id);
      markReplaced(turn.subChatId, question);
    };

    // The coordinator keeps the results of finished submissions, so the engine turn is passed around it.
    let engineTurn!: EngineTurn;
    // Keyed by turn rather than by message, so that a replay is checked and submitted again.
    await this.#promptSubmissions.run(turn.subChatId, turn.hostTurnId, async (cancelled) => {
      const signal = AbortSignal.any([turn.signal, cancelled]);
      let deliveries: MessageDelivery[] = [];
      const prepare = async () => {
        deliveries = [];
        const input = await resolveTurnSkillMentions(params, turn.policy);
        return prompts.prepare(input, {
          session: {
            sessionId: session.sessionId,
            cwd,
            harness: route.harness,
            launchKind: session.launchKind,
          },
          isRepeated: question?.isRepeated ?? false,
          policy: turn.policy,
          followDelivery: (delivery) => void deliveries.push(delivery),
          hooks,
          signal,
          log: answer.log,
        });
      };
      let message: SdkUserMessage;
      try {
        message = await repeatAfterPause(turn.identityScope, prepare, signal);
      } catch (error) {
        // The agent must not keep a question that is now refused.
        if (error instanceof PersistedPromptBlockError) await forgetEarlierTurn();
        throw error;
      }
      signal.throwIfAborted();
      // Until now the turn could fail or be stopped, and the agent would have lost the question and its answer.
      await forgetEarlierTurn();
      answer.trace.submittedAt = Date.now();
      answer.debug.observeSdkSubmit(turn.subChatId, message);
      engineTurn = session.submit(message, listenerOf(execution, deliveries));
      for (const delivery of deliveries) delivery.onSubmitted?.();
    });
    return engineTurn;
  }

  async #enterScopes({ turn, resources }: Execution, params?: TurnInputParams): Promise<void> {
    for (const enter of this.#deps.extensions.scopes.all) {
      // A stop does not wait for a slow scope. If it is entered after the turn, the store releases it at once.
      const entering = async () => enter(turn, params);
      const entered = repeatAfterPause(turn.identityScope, entering, turn.signal).then((release) =>
        resources.add(release),
      );
      await untilAborted(entered, turn.signal);
    }
  }

  /** Starts a turn for the agent's own output as soon as the conversation is free. */
  async #startPassiveTurn(passive: PassiveTurn): Promise<void> {
    const { turns, dispatcher, log } = this.#deps;
    const { subChatId, identityScope } = passive.origin;
    try {
      let started: RunningTurn | undefined;
      while (!started) {
        await turns.whenFree(subChatId);
        await businessAdmission.whenTaskExecutionAvailable();
        await waitForChatIdentityScope(identityScope);
        // If another turn has started first, the output has become part of that turn's answer.
        if (!passive.isPending()) return;
        started = runWithChatIdentityScope(identityScope, () =>
          dispatcher.startTurn(passive.origin, (turn) => this.#executePassiveTurn(turn, passive)),
        );
      }
    } catch (error) {
      const reason = { error: errorMessage(error) };
      conversationLogger(log, subChatId).warn('Failed to start passive turn', reason);
    }
  }

  async #executePassiveTurn(turn: RunningTurn, passive: PassiveTurn): Promise<void> {
    const answer = this.#deps.createAnswer(turn);
    const execution: Execution = { turn, answer, resources: new DisposableStore() };
    answer.reserve();
    answer.begin([]);
    await this.#run(execution, async () => {
      await this.#enterScopes(execution);
      return passive.take(listenerOf(execution));
    });
    await releaseResources(execution);
  }

  /** Streams the answer and settles it. It never rejects. */
  async #run(execution: Execution, start: () => Promise<EngineTurn | undefined>): Promise<void> {
    const { turn, answer } = execution;
    try {
      const engineTurn = await this.#stream(execution, start);
      await waitForChatIdentityScope(turn.identityScope);
      await this.#settle(execution);
      if (engineTurn?.contextUsage) {
        const refresh = answer.hasCompacted
          ? refreshContextUsageAfterCompact
          : refreshContextUsageDetailsInBackground;
        void refresh({ turn, source: engineTurn.contextUsage, log: answer.log });
      }
      void logTurnMetrics(turn, answer, this.#deps.catalog);
    } catch (error) {
      // The user signed out mid-turn. The stored answer is marked as interrupted at the next sign-in.
      answer.log.warn('Failed to finish turn', { error: errorMessage(error) });
      turn.stop({ taskStatus: 'interrupted' });
      await this.#deps.engines.release(turn.subChatId, 'identity-switch');
    }
  }

  /** Reports every failure inside the answer, because that is where the user is looking. */
  async #stream(
    { turn, answer, question }: Execution,
    start: () => Promise<EngineTurn | undefined>,
  ): Promise<EngineTurn | undefined> {
    try {
      const engineTurn = await start();
      if (engineTurn) await readAnswer(turn, answer, engineTurn, this.#deps.mediaStore);
      return engineTurn;
    } catch (error) {
      await waitForChatIdentityScope(turn.identityScope);
      if (error instanceof PersistedPromptBlockError) {
        const { promptApproval } = error;
        answer.write([{ type: 'message-metadata', messageMetadata: { promptApproval } }]);
      }
      if (question && !answer.trace.submittedAt) {
        answer.write([{ type: 'message-metadata', messageMetadata: { inputSubmitted: false } }]);
      }
      const parts = question?.message.parts ?? [];
      const hasCurrentImages = parts.some(({ type }) => type === 'data-image');
      const failure =
        resolveZezeziziImageInputFailure(error, { hasCurrentImages }) ??
        describeTurnFailure(error, this.#deps.apiErrors);
      const isReported = turn.stopped ?? turn.failure;
      answer.write(isReported ? [{ type: 'finish' }] : [failure, { type: 'finish' }]);
      return undefined;
    }
  }

  async #settle({ turn, answer, question }: Execution): Promise<void> {
    try {
      writeTransaction(() => {
        answer.store();
        if (turn.finalStatus === 'completed') this.#deleteReplaced(turn.subChatId, question);
      });
      updateSessionHealth(turn, answer, this.#deps.tracking);
    } catch (error) {
      if (error instanceof LocalIdentityError) throw error;
      answer.log.warn('Failed to store the answer', { error: errorMessage(error) });
      answer.markUnstored();
    }
    refreshModelListForInvalidModelError(turn, answer, this.#deps);
    await answer.announceEnd();
  }

  /** Deletes the earlier answer, which stays in the conversation until the repeated one is complete. */
  #deleteReplaced(subChatId: string, question: Question | undefined): void {
    if (!question || question.replacedIds.length === 0) return;
    const { message, replacedIds } = question;
    // A model may end its turn without a word.
    const isAnswered = getAllMessagesBySubChat(subChatId).some(
      (each) =>
        each.sequence > message.sequence && !replacedIds.includes(each.id) && hasAgentOutput(each),
    );
    if (!isAnswered) return;
    for (const messageId of replacedIds) deleteMessageById({ subChatId, messageId });
    const change = { subChatIds: [subChatId], reason: 'replay' };
    this.#deps.windows.broadcastChatMessagesInvalidated(change);
  }
}
