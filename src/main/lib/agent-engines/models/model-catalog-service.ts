import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { ModelList } from '#shared/models/model-list.ts';
import type { ModelExecutionHarness, ReasoningEffort } from '#shared/models/session-route.ts';
import { type CatalogModel, toListedModel } from './catalog-model.ts';
import type { ModelCatalogSnapshot } from './catalog-snapshot.ts';
import {
  type CatalogReadOptions,
  CatalogSnapshots,
  type CatalogSnapshotsOptions,
  defaultScene,
} from './catalog-snapshots.ts';
import { ModelCatalogError, type ModelCatalogErrorCode } from './model-catalog-error.ts';
import type { UtilityModelRoute } from './model-execution.ts';
import {
  type ResolvedModelRoute,
  resolveFrozenHarnessRouteFromSnapshot,
  resolveNewSessionRouteFromSnapshot,
  resolveThinkingLevel,
} from './model-routes.ts';

export interface ModelCatalogOptions extends CatalogSnapshotsOptions {
  /** What the organisation has hidden or not allowed. */
  isModelAllowed: (model: CatalogModel) => boolean;
}

const minute = 60_000;
const refreshInterval = 30 * minute;
const refreshJitter = 5 * minute;

/**
 * Which models there are for the signed-in identity, and how each is run. Once the server has been reached,
 * there always is a catalogue, also without a network.
 */
export class ModelCatalogService {
  readonly #options: ModelCatalogOptions;
  readonly #snapshots: CatalogSnapshots;

  constructor(options: ModelCatalogOptions) {
    this.#options = options;
    this.#snapshots = new CatalogSnapshots(options);
  }

  async getSnapshot(options: CatalogReadOptions = {}): Promise<ModelCatalogSnapshot> {
    return this.#allowed(await this.#snapshots.read(options));
  }

  /** The list for people. Whatever is wrong with the catalogue is said in it. */
  async getDevizOvevModels(
    options: { scene?: string; forceRefresh?: boolean } = {},
  ): Promise<ModelList> {
    const { scene = defaultScene, forceRefresh } = options;
    try {
      businessAdmission.assertAvailable();
      return await this.listModels({ scene, strategy: forceRefresh ? 'live' : 'cache' });
    } catch (error) {
      const reason = reasonOf(error);
      const facts = { scene, reason, error: errorMessage(error) };
      this.#options.log.warn('Model catalog list unavailable', facts);
      return {
        models: [],
        fetchStatus: 'failed',
        catalogState: { available: false, stale: false, refreshStatus: 'failed' },
        unavailableDetails: { reason },
      };
    }
  }

  async listModels(options: CatalogReadOptions = {}): Promise<ModelList> {
    const snapshot = await this.getSnapshot(options);
    const list = this.listModelsFromSnapshot(snapshot);
    if (!this.#snapshots.isRefreshing(snapshot)) return list;
    return { ...list, catalogState: { ...list.catalogState, refreshStatus: 'refreshing' } };
  }

  listModelsFromSnapshot({ models, stale, refreshStatus }: ModelCatalogSnapshot): ModelList {
    return {
      models: models.map(toListedModel),
      fetchStatus: refreshStatus === 'failed' ? 'failed' : 'success',
      catalogState: { available: true, stale, refreshStatus },
    };
  }

  refreshDevizOvevModelsInBackground({ reason }: { reason: string }): void {
    this.#options.log.info('Model list refresh requested', { reason });
    void this.getDevizOvevModels({ forceRefresh: true });
  }

  /** Answers what the resolver makes of a fresh catalogue, if that is still the one of the signed-in identity. */
  async withExecutionSnapshot<Result>(
    resolver: (snapshot: ModelCatalogSnapshot) => Result | Promise<Result>,
    options: CatalogReadOptions = {},
  ): Promise<Result> {
    const boundary = this.#snapshots.captureBoundary();
    const snapshot = await this.getSnapshot({ strategy: 'fresh', ...options });
    this.#snapshots.assertBoundary(boundary);
    const result = await resolver(snapshot);
    this.#snapshots.assertBoundary(boundary);
    return result;
  }

  resolveNewSessionRouteFromSnapshot(
    snapshot: ModelCatalogSnapshot,
    modelKey: string | undefined,
  ): ResolvedModelRoute {
    return resolveNewSessionRouteFromSnapshot(snapshot, modelKey, this.#options.log);
  }

  async resolveFrozenHarnessRoute(wanted: {
    modelKey: string;
    frozenHarness: ModelExecutionHarness;
  }): Promise<ResolvedModelRoute> {
    const snapshot = await this.getSnapshot();
    return resolveFrozenHarnessRouteFromSnapshot(snapshot, wanted.modelKey, wanted.frozenHarness);
  }

  /** On which engine a new conversation with that model would run; undefined when only the server knows. */
  async resolveCachedNewSessionHarness(
    modelKey: string,
  ): Promise<ModelExecutionHarness | undefined> {
    const boundary = this.#snapshots.captureBoundary();
    const known = await this.#snapshots.findKnown();
    if (!known || !this.#snapshots.isCurrent(boundary)) return undefined;
    return this.resolveNewSessionRouteFromSnapshot(this.#allowed(known), modelKey).harness;
  }

  /** For a conversation that another device begins: "unsupported" when it cannot be as it was asked for. */
  async resolveNewRemoteSessionRoute(
    modelKey: string,
    wanted: { thinkingLevel?: string; requireRequestedModel?: boolean } = {},
  ): Promise<{
    route: ResolvedModelRoute;
    thinking?: ReasoningEffort | null;
    unsupported?: true;
  }> {
    const { thinkingLevel, requireRequestedModel } = wanted;
    const snapshot = await this.getSnapshot({ strategy: thinkingLevel ? 'fresh' : 'cache' });
    const route = this.resolveNewSessionRouteFromSnapshot(snapshot, modelKey);
    if (snapshot.stale) {
      if (!thinkingLevel) return { route };
      const reason = 'Fresh model catalog is unavailable';
      throw snapshot.refreshError ?? new ModelCatalogError('model_catalog_unavailable', reason);
    }
    if (requireRequestedModel && route.modeKey !== modelKey) return { route, unsupported: true };
    const model = snapshot.models.find(({ key }) => key === route.modeKey);
    const thinking = model && resolveThinkingLevel(model, thinkingLevel ?? null);
    if (thinking) return { route, thinking: thinking.effort };
    const hasLevels = model && model.capabilities.thinkingPolicy.efforts.size > 0;
    return thinkingLevel || hasLevels ? { route, unsupported: true } : { route };
  }

  /** The model behind a route, with the catalogue that says so. */
  resolveCatalogModelAttributionFromSnapshot({
    snapshot,
    route,
  }: {
    snapshot: ModelCatalogSnapshot;
    route: Pick<ResolvedModelRoute, 'modeKey' | 'catalogScopeId' | 'catalogVersion'>;
  }): { model?: CatalogModel; catalog: { scopeId: string; version: string } } {
    const { scope, catalogVersion: version, models } = snapshot;
    const mismatch = (what: string): ModelCatalogError =>
      new ModelCatalogError(
        'model_route_catalog_scope_mismatch',
        `Model route and catalog snapshot ${what} do not match`,
      );
    if (route.catalogScopeId !== scope.scopeId) throw mismatch('scope');
    if (route.catalogVersion !== version) throw mismatch('version');
    const model = models.find(({ key }) => key === route.modeKey);
    return { model, catalog: { scopeId: scope.scopeId, version } };
  }

  /** The model that a sub-agent asks for, by a name of its own or by its key. */
  async resolveSubAgentPhysicalRoute(name: string): Promise<ResolvedModelRoute> {
    const boundary = this.#snapshots.captureBoundary();
    const snapshot = await this.getSnapshot();
    this.#snapshots.assertBoundary(boundary);
    const modelKey = snapshot.subtaskModelKeys[name] ?? name;
    return this.resolveNewSessionRouteFromSnapshot(snapshot, modelKey);
  }

  /** The model for small work in the background: the one meant for it, else the usual one. */
  async resolveUtilityRoute(wanted: {
    purpose: string;
    level: string;
  }): Promise<Pick<UtilityModelRoute, 'modelId' | 'limits' | 'requestOverrides'>> {
    const snapshot = await this.getSnapshot();
    const route = snapshot.utilityRoutes.find(
      ({ purpose, level, enabled }) =>
        enabled && purpose === wanted.purpose && level === wanted.level,
    );
    return route ?? this.resolveNewSessionRouteFromSnapshot(snapshot, undefined);
  }

  /** Keeps the catalogue up to date until the disposal. */
  schedulePeriodicRefresh(): Dispose {
    let timer: NodeJS.Timeout;
    const schedule = (): void => {
      const jitter = (Math.random() * 2 - 1) * refreshJitter;
      timer = setTimeout(() => {
        schedule();
        this.refreshDevizOvevModelsInBackground({ reason: 'periodic' });
      }, refreshInterval + jitter).unref();
    };
    schedule();
    return () => clearTimeout(timer);
  }

  /** Asked each time, because the organisation can change its mind. */
  #allowed(snapshot: ModelCatalogSnapshot): ModelCatalogSnapshot {
    return { ...snapshot, models: snapshot.models.filter(this.#options.isModelAllowed) };
  }
}

const listReasons: Partial<Record<ModelCatalogErrorCode, string>> = {
  model_catalog_identity_pending: 'model_catalog_identity_not_calibrated',
  model_catalog_schema_invalid: 'model_catalog_schema_invalid',
};

/** What is wrong with one route is no reason for a list. */
function reasonOf(error: unknown): string {
  const code = error instanceof ModelCatalogError ? error.code : 'model_catalog_unavailable';
  return listReasons[code] ?? 'model_catalog_unavailable';
}
