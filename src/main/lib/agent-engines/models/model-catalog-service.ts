import { randomInt } from 'node:crypto';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import type { OwnKeyModel } from '#platform/agent-sdk/options.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { ModelList } from '#shared/models/model-list.ts';
import type { ModelExecutionHarness } from '#shared/models/session-route.ts';
import { requireHarnessCapabilities } from './harness-capabilities.ts';
import { SubAgentQueryError } from './sub-agent-query-error.ts';
import { CatalogContext, type CatalogContextDeps } from './catalog-context.ts';
import { type CatalogModel, toListedModel } from './catalog-model.ts';
import type { ModelCatalogSnapshot } from './catalog-snapshot.ts';
import {
  type CatalogReadOptions,
  CatalogSnapshots,
  type CatalogSnapshotsDeps,
  defaultScene,
} from './catalog-snapshots.ts';
import { type CustomModelSource, isOwnKeyModelKey } from './custom-model-source.ts';
import {
  applyLocalInferenceCatalogContribution,
  getLocalInferenceCatalogModel,
} from './local-model.ts';
import { ModelCatalogError } from './model-catalog-error.ts';
import { listCustomModels, toUnavailableList } from './model-listing.ts';
import {
  type HarnessPolicy,
  type ResolvedModelRoute,
  resolveCatalogRoute,
  resolveNewCatalogRoute,
} from './model-routes.ts';
import {
  decideRemoteSessionRoute,
  type RemoteSessionRequest,
  type RemoteSessionRoute,
} from './remote-session-route.ts';
import {
  selectUtilityRoute,
  toUtilityLease,
  type UtilityRouteLease,
  type UtilityRouteRequest,
} from './utility-routes.ts';

export interface ModelCatalogDeps extends CatalogContextDeps, CatalogSnapshotsDeps {
  /** Returns false for a model that the organisation has hidden or does not allow. */
  isModelAllowed: (model: CatalogModel) => boolean;
  /** Returns the engine that every new conversation must use, if the runtime services require one. */
  getRequiredHarness: () => ModelExecutionHarness | undefined;
  harnesses?: HarnessPolicy;
  customModels?: CustomModelSource;
}

const refreshIntervalMs = 30 * 60_000;
const refreshJitterMs = 5 * 60_000;

/**
 * Knows which models the signed-in identity may use and how each one is run. After one successful fetch the
 * catalogue is also available offline.
 */
export class ModelCatalogService {
  readonly #deps: ModelCatalogDeps;
  readonly #context: CatalogContext;
  readonly #snapshots: CatalogSnapshots;

  constructor(deps: ModelCatalogDeps) {
    this.#deps = deps;
    this.#context = new CatalogContext(deps);
    this.#snapshots = new CatalogSnapshots(this.#context, deps);
  }

  async getSnapshot(options: CatalogReadOptions = {}): Promise<ModelCatalogSnapshot> {
    await this.#context.waitForIdentity(options.signal);
    return this.#withAllowedModels(await this.#snapshots.read(options));
  }

  /** Returns the list for pages, with any catalogue failure inside it. Throws only if business work is not admitted. */
  async getDevizOvevModels(
    options: Pick<CatalogReadOptions, 'scene' | 'forceRefresh' | 'providerId'> = {},
  ): Promise<ModelList> {
    businessAdmission.assertAvailable();
    const { scene = defaultScene } = options;
    try {
      return await this.listModels({ ...options, scene });
    } catch (error) {
      const list = toUnavailableList(error);
      const details = { scene, ...list.unavailableDetails, error: errorMessage(error) };
      this.#deps.log.warn('Model catalog list unavailable', details);
      return list;
    }
  }

  async listModels(options: CatalogReadOptions = {}): Promise<ModelList> {
    let list: ModelList;
    try {
      list = this.listModelsFromSnapshot(await this.getSnapshot(options));
    } catch (error) {
      const local = getLocalInferenceCatalogModel();
      if (!local) throw error;
      return { ...toUnavailableList(error), models: [toListedModel(local)] };
    }
    if (!this.#snapshots.isRefreshing(options)) return list;
    return { ...list, catalogState: { ...list.catalogState, refreshStatus: 'refreshing' } };
  }

  listModelsFromSnapshot(snapshot: ModelCatalogSnapshot): ModelList {
    const { models, stale, refreshStatus } = snapshot;
    return {
      models: models.map(toListedModel),
      customModels: listCustomModels(snapshot, this.#deps.customModels, this.#deps.log),
      fetchStatus: refreshStatus === 'failed' ? 'failed' : 'success',
      catalogState: { available: true, stale, refreshStatus },
    };
  }

  refreshDevizOvevModelsInBackground({ reason }: { reason: string }): void {
    const { log } = this.#deps;
    log.info('Model list refresh requested', { reason });
    this.getDevizOvevModels({ forceRefresh: true }).catch((error: unknown) => {
      log.warn('Failed to start a model list refresh', { reason, error: errorMessage(error) });
    });
  }

  /** Runs `resolver` on a fresh snapshot. Throws if the identity or the configuration changes meanwhile. */
  async withExecutionSnapshot<Result>(
    resolver: (snapshot: ModelCatalogSnapshot) => Result | Promise<Result>,
    options: CatalogReadOptions = {},
  ): Promise<Result> {
    await this.#context.waitForIdentity(options.signal);
    const generation = this.#context.captureGeneration();
    const snapshot = await this.getSnapshot({ strategy: 'fresh', ...options });
    this.#context.assertCurrent(generation);
    const result = await resolver(snapshot);
    this.#context.assertCurrent(generation);
    return result;
  }

  /** Returns the route of a new conversation. An absent or unknown key gives the catalogue's default model. */
  resolveNewSessionRouteFromSnapshot(
    snapshot: ModelCatalogSnapshot,
    modelKey: string | undefined,
  ): ResolvedModelRoute {
    const { getRequiredHarness, harnesses, log } = this.#deps;
    const requiredHarness = getRequiredHarness();
    const custom = this.#resolveCustomRoute(snapshot, modelKey, requiredHarness);
    if (!custom)
      return resolveNewCatalogRoute(snapshot, modelKey, { requiredHarness, harnesses, log });
    const chosen = requiredHarness ? undefined : harnesses?.getUserChoice(custom.modeKey);
    // The engine may have been removed, or the model's format edited, since the user chose.
    const fits =
      chosen &&
      harnesses?.isAvailable(chosen) &&
      requireHarnessCapabilities(chosen).protocols.includes(custom.apiProtocol);
    return fits
      ? this.resolveFrozenHarnessRouteFromSnapshot(snapshot, custom.modeKey, chosen)
      : custom;
  }

  /** Returns the route of a model on the engine that a conversation already runs on. */
  resolveFrozenHarnessRouteFromSnapshot(
    snapshot: ModelCatalogSnapshot,
    modelKey: string,
    harness: ModelExecutionHarness,
  ): ResolvedModelRoute {
    return (
      this.#resolveCustomRoute(snapshot, modelKey, harness) ??
      resolveCatalogRoute(snapshot, modelKey, harness)
    );
  }

  /** Returns the engine that a new conversation would use, or undefined if that needs a request to the server. */
  async resolveCachedNewSessionHarness(
    modelKey: string,
  ): Promise<ModelExecutionHarness | undefined> {
    const generation = this.#context.captureGeneration();
    const known = await this.#snapshots.findKnown();
    if (!known || !this.#context.isCurrent(generation)) return undefined;
    const snapshot = this.#withAllowedModels(known);
    return this.resolveNewSessionRouteFromSnapshot(snapshot, modelKey).harness;
  }

  /** Returns the route of a conversation that another device starts. */
  async resolveNewRemoteSessionRoute(
    modelKey: string,
    request: RemoteSessionRequest = {},
  ): Promise<RemoteSessionRoute> {
    const strategy = request.thinkingLevel ? 'fresh' : 'cache';
    const snapshot = await this.getSnapshot({ strategy });
    const route = this.resolveNewSessionRouteFromSnapshot(snapshot, modelKey);
    return decideRemoteSessionRoute(snapshot, route, modelKey, request);
  }

  /** Returns the route's model and the snapshot's provenance. Throws if the route is from another snapshot. */
  resolveCatalogModelAttributionFromSnapshot(request: {
    snapshot: ModelCatalogSnapshot;
    route: Pick<ResolvedModelRoute, 'modeKey' | 'catalogScopeId' | 'catalogVersion'>;
  }): { model?: CatalogModel; catalog: { scopeId: string; version: string } } {
    const { route, snapshot } = request;
    const { scope, catalogVersion: version, models } = snapshot;
    const mismatch = (field: string): ModelCatalogError =>
      new ModelCatalogError(
        'model_route_catalog_scope_mismatch',
        `Model route and catalog snapshot ${field} do not match`,
      );
    if (route.catalogScopeId !== scope.scopeId) throw mismatch('scope');
    if (route.catalogVersion !== version) throw mismatch('version');
    const model = models.find(({ key }) => key === route.modeKey);
    return { model, catalog: { scopeId: scope.scopeId, version } };
  }

  /** Resolves a sub-agent's model name, or a model key, from the cached snapshot. */
  async resolveSubAgentPhysicalRoute(
    name: string,
    options: CatalogReadOptions = {},
  ): Promise<ResolvedModelRoute> {
    options.signal?.throwIfAborted();
    const generation = this.#context.captureGeneration();
    const snapshot = await this.getSnapshot({ ...options, strategy: 'cache' });
    options.signal?.throwIfAborted();
    if (!this.#context.isCurrent(generation)) {
      const reason = 'Sub-agent model catalog generation changed';
      throw new ModelCatalogError('model_catalog_unavailable', reason);
    }
    const modelKey = snapshot.subtaskModelKeys[name] ?? name;
    // Sub-agents run inside the built-in engine, whichever engine the user has chosen for their model.
    return (
      this.#resolveCustomRoute(snapshot, modelKey, 'dovri-cli') ??
      resolveNewCatalogRoute(snapshot, modelKey, {
        requiredHarness: 'dovri-cli',
        log: this.#deps.log,
      })
    );
  }

  /** Returns the server and key of an own-key route, and undefined for a route through the gateway. */
  connectOwnKeyRoute(
    route: Pick<ResolvedModelRoute, 'modeKey' | 'catalogSource'>,
  ): OwnKeyModel | undefined {
    if (route.catalogSource !== 'local-byok') return undefined;
    const ownKey = this.#deps.customModels?.connect(route.modeKey);
    if (!ownKey) throw new CodedError('CUSTOM_MODEL_KEY_UNAVAILABLE');
    return ownKey;
  }

  /** Returns the server and key for a sub-agent of an own-key conversation. Throws if the model was edited away. */
  connectParentOwnKeyRoute({ modeKey, modelId }: ResolvedModelRoute): OwnKeyModel {
    const ownKey = this.#deps.customModels?.connect(modeKey);
    if (ownKey?.payload.model === modelId) return ownKey;
    const message = ownKey ? 'Parent BYOK model has changed' : 'Parent BYOK model is unavailable';
    throw new SubAgentQueryError(message, 409);
  }

  /**
   * Returns the model for a background purpose, such as writing a title. A selected own-key model serves every
   * purpose, so that its user's text goes to no other server. Throws if that model is gone.
   */
  async resolveUtilityRoute(request: UtilityRouteRequest): Promise<UtilityRouteLease> {
    const snapshot = await this.getSnapshot(request.options);
    if (request.modelKey) {
      const route = this.resolveFrozenHarnessRouteFromSnapshot(
        snapshot,
        request.modelKey,
        'dovri-cli',
      );
      return toUtilityLease(route, request);
    }
    const { selectedModelKey } = request;
    const custom = this.#resolveCustomRoute(snapshot, selectedModelKey, undefined);
    if (custom) return toUtilityLease(custom, request);
    if (isOwnKeyModelKey(selectedModelKey)) {
      throw new ModelCatalogError('model_route_missing', 'The own-key model is unavailable');
    }
    return selectUtilityRoute(snapshot, request, this.#deps.log);
  }

  /** Refreshes the catalogue about every half hour while a user is signed in, until disposed. */
  schedulePeriodicRefresh(): Dispose {
    let timer: NodeJS.Timeout;
    const refresh = (): void => {
      schedule();
      if (!this.#context.isIdentityReady()) return;
      this.refreshDevizOvevModelsInBackground({ reason: 'periodic' });
    };
    const schedule = (): void => {
      const jitterMs = randomInt(-refreshJitterMs, refreshJitterMs + 1);
      timer = setTimeout(refresh, refreshIntervalMs + jitterMs).unref();
    };
    schedule();
    return () => clearTimeout(timer);
  }

  #resolveCustomRoute(
    snapshot: ModelCatalogSnapshot,
    modelKey: string | undefined,
    harness: ModelExecutionHarness | undefined,
  ): ResolvedModelRoute | undefined {
    if (!modelKey || snapshot.models.some(({ key }) => key === modelKey)) return undefined;
    return this.#deps.customModels?.resolveRoute({ snapshot, modelKey, harness });
  }

  /** Adds the local model and filters on every read, because the organisation's policy can change at any time. */
  #withAllowedModels(known: ModelCatalogSnapshot): ModelCatalogSnapshot {
    const snapshot = applyLocalInferenceCatalogContribution(known);
    const models = Object.freeze(snapshot.models.filter(this.#deps.isModelAllowed));
    return Object.freeze({ ...snapshot, models });
  }
}
