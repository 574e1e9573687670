import { runWithChatIdentityScope, waitForChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { RetryNotice } from '#main/lib/agent-engines/main-session/initialization.ts';
import type { MainSessionRuntimes } from '#main/lib/agent-engines/main-session/main-session-runtimes.ts';
import type { QueryRuntime } from '#main/lib/agent-engines/main-session/query-runtime.ts';
import type {
  RuntimeTurn,
  TurnListener,
} from '#main/lib/agent-engines/main-session/runtime-turn.ts';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import { getMessageById } from '#main/lib/data/messages/message-lookups.ts';
import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import { t } from '#main/lib/desktop/language.ts';
import type { PromptMessage } from '#platform/agent-sdk/options.ts';
import { createTurnFileCards } from '#main/lib/files/artifacts/turn-file-cards.ts';
import type { TrackingService } from '#main/lib/observability/tracking-service.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import type { SessionEvent } from '#shared/messages/session-events.ts';
import { CHAT_EVENTS } from '#shared/tracking-events/chat.ts';
import type { ChatWindowBroadcast } from '../fan-out/window-broadcast.ts';
import type { ClientApprovals } from '../hooks/client-approvals.ts';
import type { ProfileHooks } from '../hooks/profile-hooks.ts';
import type { ManagedUploads } from '../prompt/managed-image.ts';
import { buildTurnMessage } from '../prompt/turn-message.ts';
import type { ApiErrorOptions } from '../sdk-events/api-error-projection.ts';
import { resolveZezeziziImageInputFailure } from '../sdk-events/image-input-failure.ts';
import { SdkMessageToSessionEventAdapter } from '../sdk-events/sdk-message-adapter.ts';
import type { RunningTurn } from '../turns/running-turn.ts';
import { refreshContextUsageDetailsInBackground } from './context-usage.ts';
import { buildHistoryReminder } from './history-reminder.ts';
import { approveQuestion, persistBlockedPrompt } from './prompt-approval.ts';
import type { MainSessionAgents } from './main-session-agents.ts';
import { type Question, toStreamStartUserMessage } from './turn-question.ts';
import { type AnswerReaders, TurnAnswer } from './turn-answer.ts';
import { describeTurnFailure } from './turn-failure.ts';

interface Parts extends AnswerReaders, ApiErrorOptions {
  windows: AnswerReaders['windows'] & Pick<ChatWindowBroadcast, 'broadcastChatMessagesInvalidated'>;
  agents: Pick<MainSessionAgents, 'open'>;
  runtimes: Pick<
    MainSessionRuntimes,
    'terminateMainSessionTurn' | 'closeMainSessionQueryRuntime' | 'getMainSessionContextUsage'
  >;
  /** Moves the input from the queue into the history. */
  storeQuestion: (params: TurnInputParams) => Question;
  /** What the organisation adds to the message. Fails when it may not be sent. */
  checkPrompt: ProfileHooks['checkPrompt'];
  /** The organisation looks at the message before anybody else does, and may change it. */
  approvePrompt: ClientApprovals['approvePrompt'];
  workspaces: ManagedUploads;
  persistToolImages: (
    events: readonly SessionEvent[],
    chatId: string,
  ) => Promise<readonly SessionEvent[]>;
  tracking: Pick<TrackingService, 'track'>;
  log: CategoryLogger;
}

interface Asked {
  runtime: QueryRuntime;
  runtimeTurn: RuntimeTurn;
}

/** Runs one turn, from the question to the end of the answer. */
export class UnifiedChatExecutor {
  readonly #parts: Parts;

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  /** Rejects only when the turn could not begin; then its input still waits. */
  async executeTask(turn: RunningTurn, params: TurnInputParams): Promise<void> {
    const question = this.#parts.storeQuestion(params);
    const { subChatId } = turn;
    if (question.isRepeated) {
      const { windows } = this.#parts;
      windows.broadcastChatMessagesInvalidated({ subChatIds: [subChatId], reason: 'replay' });
    }
    const answer = new TurnAnswer(turn, this.#parts);
    answer.begin([toStreamStartUserMessage(question.message)]);
    const { parts } = question.message;
    await this.#write(turn, answer, () => this.#ask(turn, answer, params, question), parts);
  }

  /** The agent answers to something that ran in the background. */
  async answerUnasked(turn: RunningTurn, runtime: QueryRuntime): Promise<void> {
    const answer = new TurnAnswer(turn, this.#parts);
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
    const runtime = await this.#parts.agents.open(turn, {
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
    this.#parts.tracking.track({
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
    const { checkPrompt, workspaces } = this.#parts;
    try {
      const approved = await approveQuestion(params, this.#parts, signal);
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
      void refreshContextUsageDetailsInBackground(subChatId, this.#parts);
    } catch (error) {
      // Whoever asked has signed out. The message is settled when they are back.
      const facts = { subChat: subChatId.slice(-8), error: errorMessage(error) };
      this.#parts.log.warn('A turn was left behind', facts);
      await this.#parts.runtimes.closeMainSessionQueryRuntime(subChatId, 'identity-switch');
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
      await this.#read(turn, answer, await ask());
    } catch (error) {
      await waitForChatIdentityScope(turn.identityScope);
      const hasCurrentImages = asked.some(({ type }) => type === 'data-image');
      const isTold = turn.stopped || turn.hasFailed;
      const failure =
        resolveZezeziziImageInputFailure(error, { hasCurrentImages }) ??
        describeTurnFailure(error, this.#parts);
      answer.write(isTold ? [{ type: 'finish' }] : [failure, { type: 'finish' }]);
    }
  }

  async #read(
    turn: RunningTurn,
    answer: TurnAnswer,
    { runtime, runtimeTurn }: Asked,
  ): Promise<void> {
    const adapter = new SdkMessageToSessionEventAdapter(this.#parts);
    const fileCards = createTurnFileCards(turn.subChatId);
    let stopping = Promise.resolve(true);
    const stop = (): void => {
      stopping = this.#stopAgent(turn);
    };
    if (turn.stopped) stop();
    else turn.signal.addEventListener('abort', stop, { once: true });
    // Between the agent's own messages, since some of those before it may not have been read yet.
    turn.onSteerBoundary = ({ id }) =>
      runtimeTurn.output.push({ type: 'command_lifecycle', command_uuid: id, state: 'started' });
    turn.markSteerReady();
    turn.onDecision = (decision) => answer.write([decision]);
    try {
      for await (const message of runtimeTurn.output) {
        await waitForChatIdentityScope(turn.identityScope);
        if (message.type === 'command_lifecycle') {
          const joined = getMessageById(turn.subChatId, message.command_uuid);
          if (joined) answer.continueAfter(toStreamStartUserMessage(joined));
          continue;
        }
        const events = adapter.convert(message);
        const stored = await this.#parts.persistToolImages(events, turn.chatId);
        answer.write(await fileCards.addTo(stored));
      }
    } catch (error) {
      const outcome = turn.stopped ? 'cancelled' : 'failed';
      answer.write(adapter.settleInterruptedCompaction(outcome));
      throw error;
    } finally {
      turn.signal.removeEventListener('abort', stop);
      turn.onSteerBoundary = undefined;
      turn.onDecision = undefined;
      runtime.completeTurn(runtimeTurn);
      // Nothing else may begin in the conversation before that.
      await stopping;
    }
    if (!runtimeTurn.resultReceived) answer.write(adapter.finish());
    if (!(await stopping)) {
      answer.write([{ type: 'error', errorText: t('chatSession.stopUnconfirmed') }]);
    }
  }

  /** False when something of the turn may still be at work. */
  async #stopAgent({ subChatId, identityScope }: RunningTurn): Promise<boolean> {
    const { runtimes } = this.#parts;
    try {
      return await runWithChatIdentityScope(identityScope, () =>
        runtimes.terminateMainSessionTurn(subChatId),
      );
    } catch {
      // Whoever asked has signed out.
      return (
        (await runtimes.closeMainSessionQueryRuntime(subChatId, 'identity-switch')) === 'closed'
      );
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
