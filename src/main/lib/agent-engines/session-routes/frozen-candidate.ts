import type { ModelExecutionHarness } from '#shared/models/session-route.ts';
import type { ModelCatalogSnapshot } from '../models/catalog-snapshot.ts';
import { ModelCatalogError, type ModelCatalogErrorCode } from '../models/model-catalog-error.ts';
import type { ModelCatalogService } from '../models/model-catalog-service.ts';
import type { ResolvedModelRoute } from '../models/model-routes.ts';

/** These errors concern only one model, so the next candidate may still work. */
const modelFaults: ReadonlySet<ModelCatalogErrorCode> = new Set([
  'model_route_missing',
  'model_route_harness_incompatible',
  'model_route_protocol_unsupported',
  'model_route_limits_incomplete',
]);

/** Returns the route of the preferred model or, if allowed, of the first other model that runs on the engine. */
export function resolveFrozenCatalogCandidate(request: {
  catalog: Pick<ModelCatalogService, 'resolveFrozenHarnessRouteFromSnapshot'>;
  snapshot: ModelCatalogSnapshot;
  preferredModeKey: string;
  frozenHarness: ModelExecutionHarness;
  allowAlternatives: boolean;
}): { route: ResolvedModelRoute; candidateCount: number } {
  const { catalog, snapshot, preferredModeKey, frozenHarness, allowAlternatives } = request;
  const others = snapshot.models.filter(({ key }) => key !== preferredModeKey);
  const keys = [preferredModeKey, ...(allowAlternatives ? others.map(({ key }) => key) : [])];
  for (const key of keys) {
    try {
      const route = catalog.resolveFrozenHarnessRouteFromSnapshot(snapshot, key, frozenHarness);
      return { route, candidateCount: keys.length };
    } catch (error) {
      const isModelFault = error instanceof ModelCatalogError && modelFaults.has(error.code);
      if (!allowAlternatives || !isModelFault) throw error;
    }
  }
  throw new ModelCatalogError(
    'model_route_missing',
    'Current catalog has no executable model for the frozen harness',
  );
}
