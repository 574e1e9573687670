import type { ModelCatalogService } from '#main/lib/agent-engines/models/model-catalog-service.ts';
import { updateSubChatContextUsageSnapshot } from '#main/lib/data/chats/context-usage.ts';
import { errorMessage } from '#shared/errors.ts';
import { clearApiErrorStreak, recordTurnFailure } from '../recovery/failure-streak.ts';
import type { RunningTurn } from '../turns/running-turn.ts';
import { updateSessionRecord } from './session-record.ts';
import type { TurnAnswer } from './turn-answer.ts';
import type { EngineTurn } from './turn-engine.ts';
import { resolveModelContext } from './turn-metrics.ts';

export type TurnCatalog = Pick<
  ModelCatalogService,
  'refreshDevizOvevModelsInBackground' | 'getSnapshot'
>;

/** Updates the failure streaks, and abandons an engine session that would make every further turn fail. */
export function updateSessionHealth(turn: RunningTurn, { apiError }: TurnAnswer): void {
  const { subChatId } = turn;
  const isPoisoned = apiError && recordTurnFailure(subChatId, apiError);
  if (isPoisoned) updateSessionRecord(subChatId, { sessionId: null });
  if (isPoisoned || !turn.failure) clearApiErrorStreak(subChatId);
}

/** Refreshes the model list if the service no longer knows the turn's model. */
export function refreshModelListForInvalidModelError(
  { apiError, log }: TurnAnswer,
  catalog: TurnCatalog,
): void {
  if (apiError?.failureKind !== 'model-not-found') return;
  log.info('Invalid model error triggered model list refresh');
  catalog.refreshDevizOvevModelsInBackground({ reason: 'invalid-model-error' });
}

/** Stores what fills the agent's context after the turn. It never rejects. */
export async function refreshContextUsageDetailsInBackground(
  { subChatId }: RunningTurn,
  { log }: TurnAnswer,
  engineTurn: EngineTurn,
): Promise<void> {
  try {
    const usage = await engineTurn.getContextUsage?.();
    if (usage) updateSubChatContextUsageSnapshot(subChatId, usage);
  } catch (error) {
    log.warn('Failed to refresh detailed context usage snapshot', { error: errorMessage(error) });
  }
}

/** Logs the turn's status, model and token usage. It never rejects. */
export async function logTurnMetrics(
  { finalStatus, startedAt }: RunningTurn,
  { log, usage, modelKey }: TurnAnswer,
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
