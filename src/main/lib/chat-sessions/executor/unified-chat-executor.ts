import { runWithChatIdentityScope, waitForChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { MainSessionRuntimes } from '#main/lib/agent-engines/main-session/main-session-runtimes.ts';
import type { QueryRuntime } from '#main/lib/agent-engines/main-session/query-runtime.ts';
import type {
  RuntimeTurn,
  TurnListener,
} from '#main/lib/agent-engines/main-session/runtime-turn.ts';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import { getMessageById } from '#main/lib/data/messages/message-lookups.ts';
import { t } from '#main/lib/desktop/language.ts';
import { createTurnFileCards } from '#main/lib/files/artifacts/turn-file-cards.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { SessionEvent } from '#shared/messages/session-events.ts';
import type { ChatWindowBroadcast } from '../fan-out/window-broadcast.ts';
import type { ProfileHooks } from '../hooks/profile-hooks.ts';
import { buildTurnMessage } from '../prompt/turn-message.ts';
import { SdkMessageToSessionEventAdapter } from '../sdk-events/sdk-message-adapter.ts';
import type { RunningTurn } from '../turns/running-turn.ts';
import { buildHistoryReminder } from './history-reminder.ts';
import type { MainSessionAgents } from './main-session-agents.ts';
import { type Question, toStreamStartUserMessage } from './turn-question.ts';
import { type AnswerReaders, TurnAnswer } from './turn-answer.ts';
import { describeTurnFailure } from './turn-failure.ts';

interface Parts extends AnswerReaders {
  windows: AnswerReaders['windows'] & Pick<ChatWindowBroadcast, 'broadcastChatMessagesInvalidated'>;
  agents: Pick<MainSessionAgents, 'open'>;
  runtimes: Pick<MainSessionRuntimes, 'terminateMainSessionTurn' | 'closeMainSessionQueryRuntime'>;
  /** Moves the input from the queue into the history. */
  storeQuestion: (params: TurnInputParams) => Question;
  /** What the organisation adds to the message. Fails when it may not be sent. */
  checkPrompt: ProfileHooks['checkPrompt'];
  persistToolImages: (
    events: readonly SessionEvent[],
    chatId: string,
  ) => Promise<readonly SessionEvent[]>;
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
    await this.#write(turn, answer, () => this.#ask(turn, answer, params, question));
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
      buildHistory: () => buildHistoryReminder(turn.subChatId, question.sequence),
    });
    if (isRepeated) await forgetMessage(runtime, question.id);
    const { checkPrompt } = this.#parts;
    const message = await buildTurnMessage(params, runtime, { checkPrompt, signal: turn.signal });
    turn.signal.throwIfAborted();
    const runtimeTurn = runtime.submitTurn({ ...this.#listenerOf(turn, answer), message });
    return { runtime, runtimeTurn };
  }

  #listenerOf({ hostTurnId }: RunningTurn, { stream }: TurnAnswer): TurnListener {
    return {
      hostTurnId,
      onModelRetry: ({ nextAttempt, maxAttempts }) =>
        stream.broadcastStreamRetry({ nextAttempt, maxAttempts }),
    };
  }

  async #write(turn: RunningTurn, answer: TurnAnswer, ask: () => Promise<Asked>): Promise<void> {
    const { subChatId, identityScope } = turn;
    try {
      await this.#fill(turn, answer, ask);
      await waitForChatIdentityScope(identityScope);
      answer.end();
    } catch (error) {
      // Whoever asked has signed out. The message is settled when they are back.
      const facts = { subChat: subChatId.slice(-8), error: errorMessage(error) };
      this.#parts.log.warn('A turn was left behind', facts);
      await this.#parts.runtimes.closeMainSessionQueryRuntime(subChatId, 'identity-switch');
    }
  }

  /** Whatever goes wrong is told in the answer, because there the user waits for it. */
  async #fill(turn: RunningTurn, answer: TurnAnswer, ask: () => Promise<Asked>): Promise<void> {
    try {
      await this.#read(turn, answer, await ask());
    } catch (error) {
      await waitForChatIdentityScope(turn.identityScope);
      if (!turn.stopped) answer.write([describeTurnFailure(error)]);
      answer.write([{ type: 'finish' }]);
    }
  }

  async #read(
    turn: RunningTurn,
    answer: TurnAnswer,
    { runtime, runtimeTurn }: Asked,
  ): Promise<void> {
    const adapter = new SdkMessageToSessionEventAdapter();
    const fileCards = createTurnFileCards(turn.subChatId);
    let stopping = Promise.resolve(true);
    const stop = (): void => {
      stopping = this.#stopAgent(turn);
    };
    turn.signal.addEventListener('abort', stop, { once: true });
    // Between the agent's own messages, since some of those before it may not have been read yet.
    turn.onSteerBoundary = ({ id }) =>
      runtimeTurn.output.push({ type: 'command_lifecycle', command_uuid: id, state: 'started' });
    turn.onDecision = (decision) => answer.write([{ type: 'permission-result', ...decision }]);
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
