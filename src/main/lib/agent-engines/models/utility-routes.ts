import type { CategoryLogger } from '#shared/logger.ts';
import type { ModelCatalogSnapshot } from './catalog-snapshot.ts';
import type { CatalogReadOptions } from './catalog-snapshots.ts';
import { isLocalInferenceModeKey } from './local-model.ts';
import { ModelCatalogError } from './model-catalog-error.ts';
import { resolveImageModelApiFallback } from './model-choices.ts';
import type { UtilityModelRoute } from './model-execution.ts';
import { type ResolvedModelRoute, resolveNewCatalogRoute } from './model-routes.ts';

export interface UtilityRouteRequest extends Pick<UtilityModelRoute, 'purpose' | 'level'> {
  /** "model-api" uses a conversation model if the catalogue has no route for the purpose. */
  fallbackMode: 'model-api' | 'none';
  /** The conversation model: an own-key model is always used, any other is preferred as the fallback. */
  selectedModelKey?: string;
  /** Asks for exactly this model, whatever the purpose's route or the conversation's model is. */
  modelKey?: string;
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
  if (isLocalInferenceModeKey(selectedModelKey)) {
    // A conversation with the local model must not leave the device.
    throw new ModelCatalogError('model_route_missing', 'The local model has no utility route');
  }
  const dedicated = snapshot.utilityRoutes.find(
    (route) => route.enabled && route.purpose === purpose && route.level === level,
  );
  if (dedicated) return { ...dedicated, ...origin };
  if (fallbackMode === 'none') {
    throw new ModelCatalogError('model_route_missing', `The catalog has no route for ${purpose}`);
  }
  if (purpose === 'media-read-image') {
    return toUtilityLease({ ...origin, ...resolveImageModelApiFallback(snapshot) }, request);
  }
  // The client asks the gateway itself, as the built-in engine does.
  const options = { requiredHarness: 'dovri-cli', log } as const;
  return toUtilityLease(resolveNewCatalogRoute(snapshot, selectedModelKey, options), request);
}

/** Uses a conversation model for a background purpose. */
export function toUtilityLease(
  route: Omit<ResolvedModelRoute, 'harness' | 'routeSource' | 'resolvedAt'>,
  { purpose, level }: UtilityRouteRequest,
): UtilityRouteLease {
  const { modeKey: modelKey, modelId, apiProtocol, providerStrategyId, limits } = route;
  const { catalogScopeId, catalogVersion, catalogSource } = route;
  const model = { modelKey, modelId, apiProtocol, providerStrategyId, limits };
  const origin = { catalogScopeId, catalogVersion, catalogSource };
  return { ...model, ...origin, purpose, level, enabled: true, source: 'server' };
}
