import type { ModelExecutionHarness } from '#shared/models/session-route.ts';
import type { ModelCatalogSnapshot } from '../models/catalog-snapshot.ts';
import { ModelCatalogError, type ModelCatalogErrorCode } from '../models/model-catalog-error.ts';
import {
  type ResolvedModelRoute,
  resolveFrozenHarnessRouteFromSnapshot,
} from '../models/model-routes.ts';

/** Another model may still work where these are what is wrong with the one that was wanted. */
const modelFaults: ReadonlySet<ModelCatalogErrorCode> = new Set([
  'model_route_missing',
  'model_route_harness_incompatible',
  'model_route_protocol_unsupported',
  'model_route_limits_incomplete',
]);

/** The wanted model, or else the first one that the engine of the conversation can run. */
export function resolveFrozenCatalogCandidate(
  snapshot: ModelCatalogSnapshot,
  wanted: {
    preferredModeKey: string;
    frozenHarness: ModelExecutionHarness;
    allowAlternatives: boolean;
  },
): { route: ResolvedModelRoute; candidateCount: number } {
  const { preferredModeKey, frozenHarness, allowAlternatives } = wanted;
  const others = snapshot.models.filter(({ key }) => key !== preferredModeKey);
  const keys = [preferredModeKey, ...(allowAlternatives ? others.map(({ key }) => key) : [])];
  for (const key of keys) {
    try {
      const route = resolveFrozenHarnessRouteFromSnapshot(snapshot, key, frozenHarness);
      return { route, candidateCount: keys.length };
    } catch (error) {
      const isOfModel = error instanceof ModelCatalogError && modelFaults.has(error.code);
      if (!allowAlternatives || !isOfModel) throw error;
    }
  }
  throw new ModelCatalogError(
    'model_route_missing',
    'Current catalog has no executable model for the frozen harness',
  );
}
