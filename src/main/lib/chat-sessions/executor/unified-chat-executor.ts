import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { waitForChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { RetryNotice } from '#main/lib/agent-engines/main-session/initialization.ts';
import type { MainSessionRuntimes } from '#main/lib/agent-engines/main-session/main-session-runtimes.ts';
import type { QueryRuntime } from '#main/lib/agent-engines/main-session/query-runtime.ts';
import type { TurnListener } from '#main/lib/agent-engines/main-session/runtime-turn.ts';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import type { PromptMessage } from '#platform/agent-sdk/options.ts';
import type { TrackingService } from '#main/lib/observability/tracking-service.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { CHAT_EVENTS } from '#shared/tracking-events/chat.ts';
import type { ChatWindowBroadcast } from '../fan-out/window-broadcast.ts';
import type { ClientApprovals } from '#main/lib/permissions/hooks/client-approvals.ts';
import type { ProfileHooks } from '#main/lib/permissions/hooks/profile-hooks.ts';
import type { ManagedUploads } from '../prompt/managed-image.ts';
import { buildTurnMessage } from '../prompt/turn-message.ts';
import { resolveZezeziziImageInputFailure } from '../sdk-events/image-input-failure.ts';
import type { RunningTurn } from '../turns/running-turn.ts';
import { refreshContextUsageDetailsInBackground } from './context-usage.ts';
import { buildHistoryReminder } from './history-reminder.ts';
import { approveQuestion, persistBlockedPrompt } from './prompt-approval.ts';
import type { MainSessionAgents } from './main-session-agents.ts';
import { type Asked, readAnswer, type ReadAnswerDeps } from './read-answer.ts';
import { type Question, toStreamStartUserMessage } from './turn-question.ts';
import { type AnswerReaders, TurnAnswer } from './turn-answer.ts';
import { describeTurnFailure } from './turn-failure.ts';

interface Deps extends AnswerReaders, ReadAnswerDeps {
  windows: AnswerReaders['windows'] & Pick<ChatWindowBroadcast, 'broadcastChatMessagesInvalidated'>;
  agents: Pick<MainSessionAgents, 'open'>;
  runtimes: ReadAnswerDeps['runtimes'] & Pick<MainSessionRuntimes, 'getMainSessionContextUsage'>;
  /** Moves the input from the queue into the history. */
  storeQuestion: (params: TurnInputParams) => Question;
  /** What the organisation adds to the message. Fails when it may not be sent. */
  checkPrompt: ProfileHooks['checkPrompt'];
  /** The organisation looks at the message before anybody else does, and may change it. */
  approvePrompt: ClientApprovals['approvePrompt'];
  workspaces: ManagedUploads;
  tracking: Pick<TrackingService, 'track'>;
  log: CategoryLogger;
}

/** Runs one turn, from the question to the end of the answer. */
export class UnifiedChatExecutor {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Rejects only when the turn could not begin; then its input still waits. */
  async executeTask(turn: RunningTurn, params: TurnInputParams): Promise<void> {
    const question = this.#deps.storeQuestion(params);
    const { subChatId } = turn;
    if (question.isRepeated) {
      const { windows } = this.#deps;
      windows.broadcastChatMessagesInvalidated({ subChatIds: [subChatId], reason: 'replay' });
    }
    const answer = new TurnAnswer(turn, this.#deps);
    answer.begin([toStreamStartUserMessage(question.message)]);
    const { parts } = question.message;
    await this.#write(turn, answer, () => this.#ask(turn, answer, params, question), parts);
  }

  /** The agent answers to something that ran in the background. */
  async answerUnasked(turn: RunningTurn, runtime: QueryRuntime): Promise<void> {
    const answer = new TurnAnswer(turn, this.#deps);
    const runtimeTurn = runtime.takePassiveTurn(this.#listenerOf(turn, answer));
    if (!runtimeTurn) return;
    answer.begin([]);
    await this.#write(turn, answer, async () => ({ runtime, runtimeTurn }));
  }

  async #ask(
    turn: RunningTurn,
    answer: TurnAnswer,
    params: TurnInputParams,
    { message: question, isRepeated }: Question,
  ): Promise<Asked> {
    const { userSelectedDirectories = [], outputDirectory } = params;
    const runtime = await this.#deps.agents.open(turn, {
      cwd: params.cwd,
      directories: [...userSelectedDirectories, ...(outputDirectory ? [outputDirectory] : [])],
      onRetry: (retry) => this.#reportStartRetry(turn, answer, retry),
      buildHistory: () => buildHistoryReminder(turn.subChatId, question.sequence),
    });
    if (isRepeated) await forgetMessage(runtime, question.id);
    const message = await this.#buildMessage(turn, params, question, runtime);
    turn.signal.throwIfAborted();
    const runtimeTurn = runtime.submitTurn({ ...this.#listenerOf(turn, answer), message });
    return { runtime, runtimeTurn };
  }

  #reportStartRetry({ subChatId }: RunningTurn, { stream }: TurnAnswer, retry: RetryNotice): void {
    const phase = 'runtime_initialization';
    const errorCategory = 'network';
    stream.broadcastStreamRetry({ ...retry, phase, errorCategory });
    this.#deps.tracking.track({
      event_type: CHAT_EVENTS.TASK_RETRY,
      sub_chat_id: subChatId,
      retry_count: retry.nextAttempt - 1,
      max_retry_count: retry.maxAttempts - 1,
      error_category: errorCategory,
      retry_phase: phase,
    });
  }

  async #buildMessage(
    { subChatId, signal }: RunningTurn,
    params: TurnInputParams,
    question: StoredMessage,
    runtime: QueryRuntime,
  ): Promise<PromptMessage> {
    const { checkPrompt, workspaces } = this.#deps;
    try {
      const approved = await approveQuestion(params, this.#deps, signal);
      return await buildTurnMessage(approved, runtime, { checkPrompt, workspaces, signal });
    } catch (error) {
      persistBlockedPrompt(subChatId, question, error);
      throw error;
    }
  }

  #listenerOf({ hostTurnId }: RunningTurn, { stream }: TurnAnswer): TurnListener {
    return {
      hostTurnId,
      onModelRetry: ({ failure, ...retry }) =>
        stream.broadcastStreamRetry({
          ...retry,
          phase: 'model_request',
          errorCategory: failure.kind,
        }),
    };
  }

  async #write(
    turn: RunningTurn,
    answer: TurnAnswer,
    ask: () => Promise<Asked>,
    asked: readonly MessagePart[] = [],
  ): Promise<void> {
    const { subChatId, identityScope } = turn;
    try {
      await this.#fill(turn, answer, ask, asked);
      await waitForChatIdentityScope(identityScope);
      answer.end();
      void refreshContextUsageDetailsInBackground(subChatId, this.#deps);
    } catch (error) {
      const facts = { subChat: subChatId.slice(-8), error: errorMessage(error) };
      this.#deps.log.warn('A turn was left behind', facts);
      if (!(error instanceof LocalIdentityError)) {
        turn.hasFailed = true;
        answer.endUnstored();
        return;
      }
      // Whoever asked has signed out. The message is settled when they are back.
      await this.#deps.runtimes.closeMainSessionQueryRuntime(subChatId, 'identity-switch');
    }
  }

  /** Whatever goes wrong is told in the answer, because there the user waits for it. */
  async #fill(
    turn: RunningTurn,
    answer: TurnAnswer,
    ask: () => Promise<Asked>,
    asked: readonly MessagePart[],
  ): Promise<void> {
    try {
      await readAnswer(turn, answer, await ask(), this.#deps);
    } catch (error) {
      await waitForChatIdentityScope(turn.identityScope);
      const hasCurrentImages = asked.some(({ type }) => type === 'data-image');
      const isTold = turn.stopped || turn.hasFailed;
      const failure =
        resolveZezeziziImageInputFailure(error, { hasCurrentImages }) ??
        describeTurnFailure(error, this.#deps);
      answer.write(isTold ? [{ type: 'finish' }] : [failure, { type: 'finish' }]);
    }
  }
}

/** So that the agent does not read it twice. */
async function forgetMessage(runtime: QueryRuntime, messageId: string): Promise<void> {
  try {
    await runtime.rewindUserTurn(messageId);
  } catch (error) {
    // The message never reached the agent.
    if (!errorMessage(error).startsWith('TURN_REPLAY_UNAVAILABLE')) throw error;
  }
}
