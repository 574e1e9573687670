import { type CatalogModel, composeCatalogModel } from './catalog-model.ts';
import type { NormalizedCatalog } from './catalog-response.ts';
import type { ModelCatalogScope } from './catalog-scope.ts';
import { parseUtilityModelRoute, type UtilityModelRoute } from './model-execution.ts';

/** One state of the catalogue. What was resolved from it names its scope and version. */
export interface ModelCatalogSnapshot extends NormalizedCatalog {
  readonly schemaVersion: 1;
  readonly scope: ModelCatalogScope;
  readonly fetchedAt: string;
  readonly confirmedAt: string;
  readonly source: 'remote' | 'last-known-good';
  /** The server could not be asked whether it is still right; `refreshError` says why. */
  readonly stale: boolean;
  readonly refreshStatus: 'idle' | 'success' | 'failed';
  readonly refreshError?: unknown;
  readonly scenes: Readonly<Record<string, readonly CatalogModel[]>>;
  /** Those of the scope's scene that are switched on, in their order. */
  readonly models: readonly CatalogModel[];
  readonly utilityRoutes: readonly UtilityModelRoute[];
}

export function createModelCatalogSnapshot(parts: {
  normalized: NormalizedCatalog;
  scope: ModelCatalogScope;
  fetchedAt: string;
  confirmedAt: string;
  source: ModelCatalogSnapshot['source'];
  stale: boolean;
}): ModelCatalogSnapshot {
  const { normalized, ...facts } = parts;
  const scenes = Object.fromEntries(
    Object.entries(normalized.rawSceneMap).map(([scene, models]) => [
      scene,
      models.flatMap((model) => composeCatalogModel(model, scene) ?? []),
    ]),
  );
  return {
    ...normalized,
    ...facts,
    schemaVersion: 1,
    refreshStatus: facts.source === 'remote' ? 'success' : 'idle',
    scenes,
    models: (scenes[facts.scope.scene] ?? [])
      .filter(({ enabled }) => enabled)
      .toSorted((a, b) => a.order - b.order),
    utilityRoutes: normalized.rawUtilityRoutes.flatMap(
      (route) => parseUtilityModelRoute(route) ?? [],
    ),
  };
}
