import type { ReasoningEffort } from '#shared/models/session-route.ts';
import type { ModelCatalogSnapshot } from './catalog-snapshot.ts';
import { ModelCatalogError } from './model-catalog-error.ts';
import { type ResolvedModelRoute, resolveThinkingLevel } from './model-routes.ts';

export interface RemoteSessionRequest {
  thinkingLevel?: string;
  /** Reports a fallback to another model as unsupported. */
  requireRequestedModel?: boolean;
}

export interface RemoteSessionRoute {
  route: ResolvedModelRoute;
  thinking?: ReasoningEffort | null;
  /** Set if the route does not meet the request. */
  unsupported?: true;
}

/** Checks a route against what the other device asked for. A thinking level needs a snapshot that is not stale. */
export function decideRemoteSessionRoute(
  snapshot: ModelCatalogSnapshot,
  route: ResolvedModelRoute,
  modelKey: string,
  { thinkingLevel, requireRequestedModel }: RemoteSessionRequest,
): RemoteSessionRoute {
  if (snapshot.stale) {
    if (!thinkingLevel) return { route };
    const reason = 'Fresh model catalog is unavailable';
    throw snapshot.refreshError ?? new ModelCatalogError('model_catalog_unavailable', reason);
  }
  if (requireRequestedModel && route.modeKey !== modelKey) return { route, unsupported: true };
  const model = snapshot.models.find(({ key }) => key === route.modeKey);
  const thinking =
    model && resolveThinkingLevel(model.capabilities.thinkingPolicy, thinkingLevel ?? null);
  if (thinking) return { route, thinking: thinking.effort };
  const hasLevels = model && model.capabilities.thinkingPolicy.efforts.size > 0;
  return thinkingLevel || hasLevels ? { route, unsupported: true } : { route };
}
