import type { SessionModelRouteService } from '#main/lib/agent-engines/session-routes/session-model-route-service.ts';
import { readSessionModelExecutionRouteState } from '#main/lib/agent-engines/session-routes/session-route-store.ts';
import { getSubChatById, type SubChatRow } from '#main/lib/data/chats/read-chats.ts';
import { modelSelectionChanges } from '#main/lib/data/chats/session-changes.ts';
import { assertSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import type { ModelExecutionRouteV2 } from '#shared/models/session-route.ts';

interface Deps {
  routes: Pick<SessionModelRouteService, 'switchModel'>;
  /** Returns the user's default model, if they have chosen one. */
  getModelLevel: () => string | undefined;
}

const notFound = {
  status: 'not-found',
  reason: 'not-found',
  modelLevel: null,
  route: null,
  subChat: null,
} as const;

interface ModelSelection {
  status: 'switched' | 'unchanged';
  modelLevel: string;
  route: ModelExecutionRouteV2;
  subChat: SubChatRow;
}

/**
 * Switches a conversation to the model `level`, or to the user's default model. With the origin "auto_fallback",
 * any other model that runs is acceptable.
 */
export async function setSessionModelLevel(
  { subChatId, level, origin }: { subChatId: string; level?: string; origin?: string },
  { routes, getModelLevel }: Deps,
): Promise<ModelSelection | typeof notFound> {
  assertSubChatIdentityAccess(subChatId);
  const state = readSessionModelExecutionRouteState(subChatId);
  if (!state) return notFound;
  const { status, route } = await routes.switchModel({
    subChatId,
    targetModeKey: level ?? getModelLevel() ?? state.modelLevel ?? '',
    autoFallback: origin === 'auto_fallback',
  });
  const subChat = getSubChatById(subChatId);
  if (!subChat) return notFound;
  modelSelectionChanges.emit({ scope: 'session', subChatId, model: route.modeKey });
  return { status, modelLevel: route.modeKey, route, subChat };
}
