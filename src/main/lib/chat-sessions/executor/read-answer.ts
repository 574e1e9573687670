import { waitForChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getMessageById } from '#main/lib/data/messages/message-lookups.ts';
import { t } from '#main/lib/desktop/language.ts';
import { toHostPath } from '#main/lib/files/applications/host-path.ts';
import { TurnFileCards } from '#main/lib/files/artifacts/turn-file-cards.ts';
import { shellExecutionService } from '#main/lib/host-tools/shell/service/shell-execution-service.ts';
import type { RuntimeMediaAssetStore } from '../media/runtime-media-asset-store.ts';
import { persistSdkToolImages } from '../media/tool-images.ts';
import type { RunningTurn } from '../turns/running-turn.ts';
import type { TurnAnswer } from './turn-answer.ts';
import type { EngineTurn } from '../turns/turn-engine.ts';
import { toStreamStartUserMessage } from './turn-question.ts';

/** Writes the engine's output to the answer. Resolves when the engine has finished or has stopped. */
export async function readAnswer(
  turn: RunningTurn,
  answer: TurnAnswer,
  engineTurn: EngineTurn,
  mediaStore: Pick<RuntimeMediaAssetStore, 'persist'>,
): Promise<void> {
  const fileCards = new TurnFileCards({
    takeRun: (toolCallId) => shellExecutionService.takeRun(turn.subChatId, toolCallId),
    toHostPath: (path) => toHostPath({ subChatId: turn.subChatId, path }),
    startedAt: Date.now(),
  });
  let stopping: Promise<boolean> | undefined;
  const stop = (): void => {
    stopping ??= engineTurn.stop().catch(() => false);
  };
  if (turn.stopped) stop();
  else turn.signal.addEventListener('abort', stop, { once: true });
  if (engineTurn.steering) turn.markSteerReady(engineTurn.steering);
  turn.emit = (event) => answer.write([event]);
  turn.onDecision = turn.emit;
  turn.notify = (event) => answer.stream.push(event);
  try {
    for await (const output of engineTurn.output) {
      answer.trace.firstEventAt ??= Date.now();
      await waitForChatIdentityScope(turn.identityScope);
      if (output.type === 'usage') {
        turn.usage = output.usage;
      } else if (output.type === 'steer-boundary') {
        const steered = getMessageById(turn.subChatId, output.messageId);
        if (steered) answer.continueAfter(toStreamStartUserMessage(steered));
      } else {
        for (const event of output.events) answer.debug.observeSessionEvent(turn.subChatId, event);
        const stored = await persistSdkToolImages(output.events, turn.chatId, mediaStore);
        const events = await fileCards.addTo(stored);
        await waitForChatIdentityScope(turn.identityScope);
        answer.write(events);
      }
    }
  } catch (error) {
    // The agent must not keep working once its output is no longer read.
    stop();
    throw error;
  } finally {
    turn.signal.removeEventListener('abort', stop);
    turn.emit = undefined;
    turn.onDecision = undefined;
    turn.notify = undefined;
    engineTurn.close?.();
    // The next turn must not start before this one has stopped.
    await stopping;
  }
  if ((await stopping) === false) {
    answer.write([{ type: 'error', errorText: t('chatSession.stopUnconfirmed') }]);
  }
}
