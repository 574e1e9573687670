import { withDeadline } from '#shared/async/deadline.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { canonicalJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ListedModel, ModelList } from '#shared/models/model-list.ts';
import type { ModelExecutionHarness, ModelExecutionRouteV2 } from '#shared/models/session-route.ts';
import { jsonDigest } from '#main/lib/system/digest.ts';
import { type CatalogModel, readCatalog, type UtilityModelRoute } from './catalog-response.ts';
import { readStoredCatalog, type StoredCatalog, writeStoredCatalog } from './catalog-store.ts';
import { ModelCatalogError } from './model-catalog-error.ts';
import {
  type ModelCatalogSnapshot,
  resolveFrozenHarnessRouteFromSnapshot,
  resolveNewSessionRouteFromSnapshot,
} from './model-routes.ts';

export interface ModelCatalogOptions {
  /** Who is signed in; fails while that is nobody, or not certain. */
  captureIdentity: () => LocalIdentityScope;
  getEndpoint: () => { endpointId: string; origin: string };
  /** Everything else on which the answer of the server depends. */
  getConfiguration: () => unknown;
  /** The answer of the server, as it comes. */
  fetchCatalog: (scene: string) => Promise<unknown>;
  /** Where a catalogue is kept for the next start. */
  fileOf: (identityKey: string, scopeId: string) => string;
  /** What the organisation has hidden or not allowed. */
  isModelAllowed: (model: ListedModel) => boolean;
  /** Whether an empty list of the server means that there are no models any more. */
  mayBecomeEmpty: () => boolean;
  log: CategoryLogger;
}

export interface CatalogReadOptions {
  scene?: string;
  /**
   * "cache" takes what is there and asks the server behind the reader's back, "fresh" takes nothing old if
   * the server can be reached, "live" asks it in any case.
   */
  strategy?: 'cache' | 'fresh' | 'live';
}

interface CatalogScope {
  id: string;
  scene: string;
  file: string;
}

const defaultScene = 'nkwork';
const minute = 60_000;
const freshFor = 5 * minute;
/** Somebody waits for a turn to begin: an old catalogue is better than a late one. */
const freshDeadline = 3000;
const refreshInterval = 30 * minute;
const refreshJitter = 5 * minute;

/**
 * Which models there are for the signed-in identity, and how each is run. Once the server has been reached,
 * there always is a catalogue, also without a network.
 */
export class ModelCatalogService {
  readonly #options: ModelCatalogOptions;
  readonly #snapshots = new Map<string, ModelCatalogSnapshot>();
  readonly #refreshes = new SingleFlight<string, ModelCatalogSnapshot>();

  constructor(options: ModelCatalogOptions) {
    this.#options = options;
  }

  async getSnapshot(options: CatalogReadOptions = {}): Promise<ModelCatalogSnapshot> {
    const snapshot = await this.#getWholeSnapshot(options);
    // Asked each time, because the organisation can change its mind.
    return { ...snapshot, models: snapshot.models.filter(this.#options.isModelAllowed) };
  }

  /** The list for people. Whatever is wrong with the catalogue is said in it. */
  async getDevizOvevModels(
    options: { scene?: string; forceRefresh?: boolean } = {},
  ): Promise<ModelList> {
    try {
      const strategy = options.forceRefresh ? 'live' : 'cache';
      return this.listModelsFromSnapshot(await this.getSnapshot({ ...options, strategy }));
    } catch (error) {
      const code = error instanceof ModelCatalogError ? error.code : undefined;
      const isPending = code === 'model_catalog_identity_pending';
      const reason = isPending
        ? 'model_catalog_identity_not_calibrated'
        : (code ?? 'model_catalog_unavailable');
      this.#options.log.warn('Model catalog list unavailable', {
        reason,
        error: errorMessage(error),
      });
      return {
        models: [],
        fetchStatus: 'failed',
        catalogState: { available: false, stale: false, refreshStatus: 'failed' },
        unavailableDetails: { reason },
      };
    }
  }

  listModelsFromSnapshot(snapshot: ModelCatalogSnapshot): ModelList {
    const { models, scopeId, stale, refreshStatus } = snapshot;
    const isRefreshing = this.#refreshes.isRunning(scopeId);
    return {
      models: models.map(toListedModel),
      fetchStatus: refreshStatus === 'failed' ? 'failed' : 'success',
      catalogState: {
        available: true,
        stale,
        refreshStatus: isRefreshing ? 'refreshing' : refreshStatus,
      },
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
    const boundary = this.#captureBoundary();
    const snapshot = await this.getSnapshot({ strategy: 'fresh', ...options });
    this.#assertBoundary(boundary);
    const result = await resolver(snapshot);
    this.#assertBoundary(boundary);
    return result;
  }

  resolveNewSessionRouteFromSnapshot(
    snapshot: ModelCatalogSnapshot,
    modelKey: string | undefined,
  ): ModelExecutionRouteV2 {
    return resolveNewSessionRouteFromSnapshot(snapshot, modelKey, this.#options.log);
  }

  async resolveFrozenHarnessRoute(
    modelKey: string,
    frozenHarness: ModelExecutionHarness,
  ): Promise<ModelExecutionRouteV2> {
    const snapshot = await this.getSnapshot();
    return resolveFrozenHarnessRouteFromSnapshot(snapshot, modelKey, frozenHarness);
  }

  /** The model that a sub-agent asks for, by a name of its own or by its key. */
  async resolveSubAgentPhysicalRoute(name: string): Promise<ModelExecutionRouteV2> {
    const snapshot = await this.getSnapshot();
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
      ({ purpose, level, enabled, apiProtocol }) =>
        enabled &&
        apiProtocol === 'anthropic' &&
        purpose === wanted.purpose &&
        level === wanted.level,
    );
    if (route) return route;
    const { modelId, limits } = this.resolveNewSessionRouteFromSnapshot(snapshot, undefined);
    return { modelId, limits, requestOverrides: {} };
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

  async #getWholeSnapshot({
    strategy = 'cache',
    scene = defaultScene,
  }: CatalogReadOptions): Promise<ModelCatalogSnapshot> {
    const scope = this.#captureScope(scene);
    const known = await this.#findKnown(scope);
    const isFresh = known && !known.stale && Date.now() - Date.parse(known.fetchedAt) < freshFor;
    if (known && isFresh && strategy !== 'live') return known;

    const refresh = this.#refreshes.run(scope.id, () => this.#refresh(scope));
    if (known && strategy === 'cache') {
      refresh.catch((error: unknown) => this.#noteFailure(scope, error));
      return known;
    }
    try {
      if (!known || strategy === 'live') return await refresh;
      return await withDeadline(freshDeadline, () => refresh, { what: 'Model catalog refresh' });
    } catch (error) {
      const failed = this.#noteFailure(scope, error);
      if (!failed || errorCode(error) === 'model_route_catalog_scope_mismatch') throw error;
      return failed;
    }
  }

  async #refresh(scope: CatalogScope): Promise<ModelCatalogSnapshot> {
    const { fetchCatalog, mayBecomeEmpty, log } = this.#options;
    const boundary = this.#captureBoundary();
    const response = await fetchCatalog(scope.scene);
    this.#assertBoundary(boundary);
    const stored: StoredCatalog = {
      schemaVersion: 1,
      fetchedAt: new Date().toISOString(),
      response,
    };
    const snapshot = this.#compose(scope, stored, 'success');
    if (!snapshot) {
      throw new ModelCatalogError('model_catalog_schema_invalid', 'The answer is no model catalog');
    }
    if (snapshot.models.length === 0 && !mayBecomeEmpty()) {
      const reason = 'Model catalog contains no usable models';
      throw new ModelCatalogError('model_catalog_schema_invalid', reason);
    }
    this.#snapshots.set(scope.id, snapshot);
    try {
      await writeStoredCatalog(scope.file, stored);
    } catch (error) {
      log.warn('Model catalog could not be stored', { error: errorMessage(error) });
    }
    return snapshot;
  }

  async #findKnown(scope: CatalogScope): Promise<ModelCatalogSnapshot | undefined> {
    if (!this.#snapshots.has(scope.id)) {
      const stored = await this.#readStored(scope);
      const snapshot = stored && this.#compose(scope, stored, 'idle');
      // A refresh may have come first.
      if (snapshot && !this.#snapshots.has(scope.id)) this.#snapshots.set(scope.id, snapshot);
    }
    return this.#snapshots.get(scope.id);
  }

  async #readStored({ file }: CatalogScope): Promise<StoredCatalog | undefined> {
    try {
      return await readStoredCatalog(file);
    } catch (error) {
      this.#options.log.warn('Stored model catalog is unreadable', { error: errorMessage(error) });
      return undefined;
    }
  }

  #compose(
    { id, scene }: CatalogScope,
    { response, fetchedAt }: StoredCatalog,
    refreshStatus: 'success' | 'idle',
  ): ModelCatalogSnapshot | undefined {
    const content = readCatalog(response, scene);
    return content && { ...content, scopeId: id, fetchedAt, stale: false, refreshStatus };
  }

  /** What is known goes on to count, but says that it is old. */
  #noteFailure(scope: CatalogScope, error: unknown): ModelCatalogSnapshot | undefined {
    this.#options.log.warn('Model catalog refresh failed', { error: errorMessage(error) });
    const known = this.#snapshots.get(scope.id);
    if (!known) return undefined;
    const failed: ModelCatalogSnapshot = {
      ...known,
      stale: true,
      refreshStatus: 'failed',
      refreshError: error,
    };
    this.#snapshots.set(scope.id, failed);
    return failed;
  }

  #captureScope(scene: string): CatalogScope {
    const { getEndpoint, fileOf } = this.#options;
    const { identityKey } = this.#captureIdentity();
    const { endpointId, origin } = getEndpoint();
    const id = jsonDigest([identityKey, endpointId, origin, scene]);
    return { id, scene, file: fileOf(identityKey, id) };
  }

  #captureBoundary(): string {
    const { getEndpoint, getConfiguration } = this.#options;
    return canonicalJson([this.#captureIdentity(), getEndpoint(), getConfiguration()]);
  }

  #assertBoundary(boundary: string): void {
    if (this.#captureBoundary() === boundary) return;
    throw new ModelCatalogError(
      'model_route_catalog_scope_mismatch',
      'Model catalog context changed during execution preparation',
    );
  }

  #captureIdentity(): LocalIdentityScope {
    try {
      return this.#options.captureIdentity();
    } catch (error) {
      const reason = errorCode(error) ?? errorMessage(error);
      throw new ModelCatalogError('model_catalog_identity_pending', reason, error);
    }
  }
}

function toListedModel({
  order: _order,
  thinkingEfforts: _efforts,
  execution: _execution,
  ...listed
}: CatalogModel): ListedModel {
  return listed;
}
