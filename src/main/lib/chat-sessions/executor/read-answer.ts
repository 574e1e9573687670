import { runWithChatIdentityScope, waitForChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { MainSessionRuntimes } from '#main/lib/agent-engines/main-session/main-session-runtimes.ts';
import type { QueryRuntime } from '#main/lib/agent-engines/main-session/query-runtime.ts';
import type { RuntimeTurn } from '#main/lib/agent-engines/main-session/runtime-turn.ts';
import { getMessageById } from '#main/lib/data/messages/message-lookups.ts';
import { t } from '#main/lib/desktop/language.ts';
import { createTurnFileCards } from '#main/lib/files/artifacts/turn-file-cards.ts';
import type { SessionEvent } from '#shared/messages/session-events.ts';
import type { ApiErrorOptions } from '../sdk-events/api-error-projection.ts';
import { SdkMessageToSessionEventAdapter } from '../sdk-events/sdk-message-adapter.ts';
import type { RunningTurn } from '../turns/running-turn.ts';
import type { TurnAnswer } from './turn-answer.ts';
import { toStreamStartUserMessage } from './turn-question.ts';

export interface ReadAnswerDeps extends ApiErrorOptions {
  runtimes: Pick<MainSessionRuntimes, 'terminateMainSessionTurn' | 'closeMainSessionQueryRuntime'>;
  persistToolImages: (
    events: readonly SessionEvent[],
    chatId: string,
  ) => Promise<readonly SessionEvent[]>;
}

export interface Asked {
  runtime: QueryRuntime;
  runtimeTurn: RuntimeTurn;
}

/** Writes down what the agent says in a turn, and settles when it has ended or really stopped. */
export async function readAnswer(
  turn: RunningTurn,
  answer: TurnAnswer,
  { runtime, runtimeTurn }: Asked,
  deps: ReadAnswerDeps,
): Promise<void> {
  const adapter = new SdkMessageToSessionEventAdapter(deps);
  const fileCards = createTurnFileCards(turn.subChatId);
  let stopping = Promise.resolve(true);
  const stop = (): void => {
    stopping = stopAgent(turn, deps);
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
      const stored = await deps.persistToolImages(adapter.convert(message), turn.chatId);
      const events = await fileCards.addTo(stored);
      await waitForChatIdentityScope(turn.identityScope);
      answer.write(events);
    }
  } catch (error) {
    // Nobody hears the agent any more.
    if (!runtimeTurn.resultReceived && !turn.stopped) stop();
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
async function stopAgent(
  { subChatId, identityScope }: RunningTurn,
  { runtimes }: ReadAnswerDeps,
): Promise<boolean> {
  try {
    return await runWithChatIdentityScope(identityScope, () =>
      runtimes.terminateMainSessionTurn(subChatId),
    );
  } catch {
    // Whoever asked has signed out.
    return (await runtimes.closeMainSessionQueryRuntime(subChatId, 'identity-switch')) === 'closed';
  }
}
