import type { ModelCatalogService } from '#main/lib/agent-engines/models/model-catalog-service.ts';
import type { TrackingService } from '#main/lib/observability/tracking-service.ts';
import { errorMessage } from '#shared/errors.ts';
import { CHAT_EVENTS } from '#shared/tracking-events/chat.ts';
import type { ChatWindowBroadcast } from '../fan-out/window-broadcast.ts';
import { clearApiErrorStreak, recordTurnFailure } from '../recovery/failure-streak.ts';
import type { RunningTurn } from '../turns/running-turn.ts';
import { updateSessionRecord } from '../turns/session-record.ts';
import type { TurnAnswer } from './turn-answer.ts';
import { resolveModelContext } from '../turns/turn-metrics.ts';

export type TurnCatalog = Pick<
  ModelCatalogService,
  'refreshDevizOvevModelsInBackground' | 'listModels'
>;

/** Updates the failure streaks, and abandons an engine session that would make every further turn fail. */
export function updateSessionHealth(
  turn: RunningTurn,
  { apiError }: TurnAnswer,
  tracking: Pick<TrackingService, 'track'>,
): void {
  const { subChatId } = turn;
  const isPoisoned = apiError && recordTurnFailure(subChatId, apiError);
  if (apiError && (isPoisoned || apiError.failureKind === 'unknown')) {
    const { SESSION_AUTO_RESET, SESSION_ERROR_STREAK } = CHAT_EVENTS;
    tracking.track({
      event_type: isPoisoned ? SESSION_AUTO_RESET : SESSION_ERROR_STREAK,
      sub_chat_id: subChatId,
      error_code: apiError.errorCode,
    });
  }
  if (isPoisoned) updateSessionRecord(subChatId, { sessionId: null });
  if (isPoisoned || !turn.failure) clearApiErrorStreak(subChatId);
}

/** Refreshes the model list and returns true if the service no longer knows the turn's model. */
export function refreshModelListForInvalidModelError(
  { subChatId }: RunningTurn,
  { apiError, log, trace: { modelKey: model } }: TurnAnswer,
  deps: { catalog: TurnCatalog; windows: Pick<ChatWindowBroadcast, 'broadcastToAllWindows'> },
): boolean {
  if (apiError?.failureKind !== 'model-not-found') return false;
  log.info('Invalid model error triggered model list refresh', { model });
  deps.catalog.refreshDevizOvevModelsInBackground({ reason: 'invalid-model-error' });
  const request = { reason: 'invalid-model', model, subChatId } as const;
  deps.windows.broadcastToAllWindows('models:refresh-requested', request);
  return true;
}

/** Logs the turn's status, model and token usage. It never rejects. */
export async function logTurnMetrics(
  { finalStatus, startedAt, usage }: RunningTurn,
  { log, trace: { modelKey } }: TurnAnswer,
  catalog: TurnCatalog,
): Promise<void> {
  const durationMs = Date.now() - startedAt.getTime();
  try {
    const model = modelKey ? await resolveModelContext(modelKey, catalog, log) : {};
    log.info('Turn finished', { status: finalStatus, durationMs, ...model, usage });
  } catch (error) {
    log.debug('Failed to log turn metrics', { error: errorMessage(error) });
  }
}
