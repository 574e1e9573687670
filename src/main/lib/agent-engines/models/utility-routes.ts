import type { CategoryLogger } from '#shared/logger.ts';
import type { ModelCatalogSnapshot } from './catalog-snapshot.ts';
import type { CatalogReadOptions } from './catalog-snapshots.ts';
import { ModelCatalogError } from './model-catalog-error.ts';
import type { UtilityModelRoute } from './model-execution.ts';
import { type ResolvedModelRoute, resolveNewCatalogRoute } from './model-routes.ts';

export interface UtilityRouteRequest extends Pick<UtilityModelRoute, 'purpose' | 'level'> {
  /** "model-api" uses a conversation model if the catalogue has no route for the purpose. */
  fallbackMode: 'model-api' | 'none';
  /** The conversation model: an own-key model is always used, any other is preferred as the fallback. */
  selectedModelKey?: string;
  options?: Pick<CatalogReadOptions, 'scene' | 'signal'>;
}

/** A utility route, together with the snapshot that it came from. */
export type UtilityRouteLease = Omit<UtilityModelRoute, 'apiProtocol'> &
  Pick<ResolvedModelRoute, 'apiProtocol' | 'catalogScopeId' | 'catalogVersion' | 'catalogSource'>;

export function selectUtilityRoute(
  snapshot: ModelCatalogSnapshot,
  request: UtilityRouteRequest,
  log: CategoryLogger,
): UtilityRouteLease {
  const { purpose, level, fallbackMode, selectedModelKey } = request;
  const origin = {
    catalogScopeId: snapshot.scope.scopeId,
    catalogVersion: snapshot.catalogVersion,
    catalogSource: 'server',
  } as const;
  const dedicated = snapshot.utilityRoutes.find(
    (route) => route.enabled && route.purpose === purpose && route.level === level,
  );
  if (dedicated) return { ...dedicated, ...origin };
  if (fallbackMode === 'none') {
    throw new ModelCatalogError('model_route_missing', `The catalog has no route for ${purpose}`);
  }
  return toUtilityLease(resolveNewCatalogRoute(snapshot, selectedModelKey, { log }), request);
}

/** Uses a conversation model for a background purpose. */
export function toUtilityLease(
  route: ResolvedModelRoute,
  { purpose, level }: UtilityRouteRequest,
): UtilityRouteLease {
  const { modeKey: modelKey, modelId, apiProtocol, providerStrategyId, limits } = route;
  const { catalogScopeId, catalogVersion, catalogSource } = route;
  const model = { modelKey, modelId, apiProtocol, providerStrategyId, limits };
  const origin = { catalogScopeId, catalogVersion, catalogSource };
  return { ...model, ...origin, purpose, level, enabled: true, source: 'server' };
}
