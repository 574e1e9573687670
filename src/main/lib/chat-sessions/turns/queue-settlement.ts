import { logTurnStartFailure } from '#main/lib/data/turn-inputs/start-failures.ts';
import type { TurnInputRepository } from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import { t } from '#main/lib/desktop/language.ts';
import type { TrackingService } from '#main/lib/observability/tracking-service.ts';
import { errorCode } from '#shared/errors.ts';
import { CHAT_INPUT_EVENTS } from '#shared/tracking-events/chat.ts';
import type { ChatWindowBroadcast } from '../fan-out/window-broadcast.ts';
import type { RunningTurn } from './running-turn.ts';

/** The input stays in the queue, which waits until the user has seen what is wrong. */
export function settleExecutionStartFailure(
  { subChatId, userMessageId }: TurnInputParams,
  error: unknown,
  parts: {
    inputs: Pick<TurnInputRepository, 'markStartFailed'>;
    windows: Pick<ChatWindowBroadcast, 'broadcastToAllWindows'>;
    tracking: Pick<TrackingService, 'track'>;
  },
): void {
  const message = t('chatSession.startFailed');
  logTurnStartFailure({ subChatId, inputId: userMessageId }, error);
  parts.inputs.markStartFailed(userMessageId, message, errorCode(error));
  parts.tracking.track({
    event_type: CHAT_INPUT_EVENTS.QUEUE_START_FAILED,
    result: 'failure',
    sub_chat_id: subChatId,
  });
  const failure = { subChatId, error: message, taskStatus: 'failed' } as const;
  parts.windows.broadcastToAllWindows('chat:stream-error', failure);
}

/** After a failure the queue waits for the next turn that goes well, or for the user. */
export function holdOrReleaseQueue(
  { subChatId, hasFailed, stopped }: RunningTurn,
  inputs: Pick<TurnInputRepository, 'pauseForFailedTurn' | 'getSnapshot' | 'requestResume'>,
): void {
  if (hasFailed || stopped?.taskStatus === 'interrupted') inputs.pauseForFailedTurn(subChatId);
  else if (!stopped && inputs.getSnapshot(subChatId).pauseReason === 'turn_failed') {
    inputs.requestResume(subChatId);
  }
}
