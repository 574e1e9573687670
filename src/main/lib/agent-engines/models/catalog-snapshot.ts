import { deepFreeze } from '#shared/profile/merge.ts';
import { type CatalogModel, composeCatalogModel } from './catalog-model.ts';
import type { NormalizedCatalog } from './catalog-response.ts';
import type { ModelCatalogScope } from './catalog-scope.ts';
import { parseUtilityModelRoute, type UtilityModelRoute } from './model-execution.ts';

/** An immutable state of the catalogue. Routes resolved from it record its scope and version. */
export interface ModelCatalogSnapshot extends NormalizedCatalog {
  readonly schemaVersion: 1;
  readonly composition: { serverCatalogVersion: string; effectiveCatalogVersion: string };
  readonly scope: ModelCatalogScope;
  readonly fetchedAt: string;
  readonly confirmedAt: string;
  readonly source: 'remote' | 'last-known-good';
  /** True if the last refresh failed. `refreshError` holds the failure. */
  readonly stale: boolean;
  readonly refreshStatus: 'idle' | 'success' | 'failed';
  readonly refreshError?: unknown;
  readonly scenes: Readonly<Record<string, readonly CatalogModel[]>>;
  /** The enabled models of the scope's scene, in display order. */
  readonly models: readonly CatalogModel[];
  readonly utilityRoutes: readonly UtilityModelRoute[];
}

export function createModelCatalogSnapshot(input: {
  normalized: NormalizedCatalog;
  scope: ModelCatalogScope;
  fetchedAt: string;
  confirmedAt: string;
  source: ModelCatalogSnapshot['source'];
  stale: boolean;
}): ModelCatalogSnapshot {
  const { normalized: original, ...fields } = input;
  // Copied, so that freezing the snapshot does not freeze the caller's records.
  const normalized = structuredClone(original);
  const version = normalized.catalogVersion;
  const scenes = Object.fromEntries(
    Object.entries(normalized.rawSceneMap).map(([scene, models]) => [
      scene,
      models.flatMap((model) => composeCatalogModel(model, scene) ?? []),
    ]),
  );
  return deepFreeze({
    ...normalized,
    ...fields,
    schemaVersion: 1,
    composition: { serverCatalogVersion: version, effectiveCatalogVersion: version },
    refreshStatus: fields.source === 'remote' ? 'success' : 'idle',
    scenes,
    models: (scenes[fields.scope.scene] ?? [])
      .filter(({ enabled }) => enabled)
      .toSorted((a, b) => a.order - b.order),
    utilityRoutes: normalized.rawUtilityRoutes.flatMap(
      (route) => parseUtilityModelRoute(route) ?? [],
    ),
  });
}
