import { logTurnStartFailure } from '#main/lib/data/turn-inputs/start-failures.ts';
import { retainUnprojectedCancelledFirstTurn } from '#main/lib/data/turn-inputs/stopped-first-turns.ts';
import type { TurnInputRepository } from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import { t } from '#main/lib/desktop/language.ts';
import type { TrackingService } from '#main/lib/observability/tracking-service.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { CHAT_INPUT_EVENTS } from '#shared/tracking-events/chat.ts';
import type { ChatWindowBroadcast } from '../fan-out/window-broadcast.ts';

interface Deps {
  inputs: Pick<TurnInputRepository, 'markStartFailed' | 'getSnapshot'>;
  windows: Pick<ChatWindowBroadcast, 'broadcastToAllWindows'>;
  tracking: Pick<TrackingService, 'track'>;
  isPremiumEdition: () => boolean;
}

/** Settles inputs whose turn could not start. They stay in the queue, which pauses until the user acts. */
export class StartFailures {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  settleExecutionStartFailure({ subChatId, turnInputId }: TurnInputParams, error: unknown): void {
    this.markTurnInputStartFailed(subChatId, turnInputId, error);
    this.#broadcastError(subChatId, t('chatSession.startFailed'));
  }

  /** Returns false if the input did not come from the durable queue or is no longer starting. */
  markTurnInputStartFailed(
    subChatId: string,
    inputId: string | undefined,
    error: unknown,
    stage?: Parameters<typeof logTurnStartFailure>[0]['stage'],
  ): boolean {
    const { inputs, tracking, isPremiumEdition } = this.#deps;
    if (inputId === undefined) return false;
    // Logged first, because the database may be what has failed.
    logTurnStartFailure({ subChatId, inputId, stage }, error);
    if (!inputs.markStartFailed(inputId, t('chatSession.startFailed'), errorCode(error))) {
      return false;
    }
    this.#broadcastQueueState(subChatId);
    tracking.track({
      event_type: CHAT_INPUT_EVENTS.QUEUE_START_FAILED,
      result: 'failure',
      sub_chat_id: subChatId,
      ...(isPremiumEdition() && { error_message: errorMessage(error).slice(0, 256) }),
    });
    return true;
  }

  /** Settles an input whose turn was stopped before it began. Returns false unless it is a task's first message. */
  settleStoppedFirstTurn(params: TurnInputParams): boolean {
    const { subChatId, turnInputId } = params;
    if (turnInputId === undefined) return false;
    try {
      if (!retainUnprojectedCancelledFirstTurn(params)) return false;
    } catch (error) {
      logTurnStartFailure({ subChatId, inputId: turnInputId }, error);
      this.reportUnconfirmedFirstTurnStop(subChatId, turnInputId);
    }
    return true;
  }

  /** Marks a task's first message whose stop was not confirmed, so that it is never resent automatically. */
  reportUnconfirmedFirstTurnStop(subChatId: string, turnInputId: string): void {
    const message = t('chatSession.firstTurnStopUnconfirmed');
    try {
      this.#deps.inputs.markStartFailed(turnInputId, message, 'first_turn_stop_unconfirmed');
      this.#broadcastQueueState(subChatId);
    } finally {
      this.#broadcastError(subChatId, message);
    }
  }

  #broadcastQueueState(subChatId: string): void {
    const { inputs, windows } = this.#deps;
    windows.broadcastToAllWindows('chat:queue-changed', inputs.getSnapshot(subChatId));
  }

  #broadcastError(subChatId: string, error: string): void {
    const failure = { subChatId, error, taskStatus: 'failed' } as const;
    this.#deps.windows.broadcastToAllWindows('chat:stream-error', failure);
  }
}
