import type { CategoryLogger } from '#shared/logger.ts';
import type { ModelCatalogSnapshot } from './catalog-snapshot.ts';
import type { CatalogReadOptions } from './catalog-snapshots.ts';
import { ModelCatalogError } from './model-catalog-error.ts';
import type { UtilityModelRoute } from './model-execution.ts';
import { type ResolvedModelRoute, resolveNewCatalogRoute } from './model-routes.ts';

export interface UtilityRouteRequest extends Pick<UtilityModelRoute, 'purpose' | 'level'> {
  /** "model-api" uses a conversation model if the catalogue has no route for the purpose. */
  fallbackMode: 'model-api' | 'none';
  /** The conversation model to prefer as the fallback. */
  selectedModelKey?: string;
  options?: Pick<CatalogReadOptions, 'scene' | 'signal'>;
}

/** A utility route, together with the snapshot that it came from. */
export type UtilityRouteLease = Omit<UtilityModelRoute, 'apiProtocol'> &
  Pick<ResolvedModelRoute, 'apiProtocol' | 'catalogScopeId' | 'catalogVersion'>;

export function selectUtilityRoute(
  snapshot: ModelCatalogSnapshot,
  { purpose, level, fallbackMode, selectedModelKey }: UtilityRouteRequest,
  log: CategoryLogger,
): UtilityRouteLease {
  const origin = {
    catalogScopeId: snapshot.scope.scopeId,
    catalogVersion: snapshot.catalogVersion,
  };
  const dedicated = snapshot.utilityRoutes.find(
    (route) => route.enabled && route.purpose === purpose && route.level === level,
  );
  if (dedicated) return { ...dedicated, ...origin };
  if (fallbackMode === 'none') {
    throw new ModelCatalogError('model_route_missing', `The catalog has no route for ${purpose}`);
  }
  const fallback = resolveNewCatalogRoute(snapshot, selectedModelKey, { log });
  const { modeKey: modelKey, modelId, apiProtocol, providerStrategyId, limits } = fallback;
  const route = { modelKey, modelId, apiProtocol, providerStrategyId, limits };
  return { ...route, ...origin, purpose, level, enabled: true, source: 'server' };
}
