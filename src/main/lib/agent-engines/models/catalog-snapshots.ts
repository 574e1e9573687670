import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { untilAborted } from '#shared/async/abort.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { CatalogContext } from './catalog-context.ts';
import { type CatalogProvider, defaultCatalogProviderId } from './catalog-provider.ts';
import { normalizeCatalog } from './catalog-response.ts';
import type { ModelCatalogScope } from './catalog-scope.ts';
import { createModelCatalogSnapshot, type ModelCatalogSnapshot } from './catalog-snapshot.ts';
import { readStoredCatalog, writeStoredCatalog } from './catalog-store.ts';
import { ModelCatalogError } from './model-catalog-error.ts';

export interface CatalogSnapshotsDeps {
  /** Returns the file in which a snapshot is kept for the next start. */
  fileOf: (identityKey: string, cacheKey: string) => string;
  /** Returns true if an empty list from the server replaces the cached one. */
  mayBecomeEmpty: () => boolean;
  /** Returns true if the server is asked first after every sign-in, however new the cached list is. */
  startsWithLiveRead?: () => boolean;
  /** Called after every successful refresh. */
  onRefreshed: (modelCount: number) => void;
  log: CategoryLogger;
}

export interface CatalogReadOptions {
  scene?: string;
  /**
   * "cache" returns a known snapshot at once and refreshes an old one in the background. "fresh" returns an
   * old snapshot only if the server cannot be reached. "live" always asks the server.
   */
  strategy?: 'cache' | 'fresh' | 'live';
  /** Defaults to the provider that the profile has chosen. */
  providerId?: string;
  /** Overrides the strategy with "live". */
  forceRefresh?: boolean;
  /** Ends this read. A refresh that other readers share continues. */
  signal?: AbortSignal;
}

/** One scope on one provider, as captured at the start of a read. */
interface Target {
  scope: ModelCatalogScope;
  provider: CatalogProvider;
  cacheKey: string;
  generation: number;
}

export const defaultScene = 'nkwork';
const freshForMs = 5 * 60_000;
/** A turn may be waiting to start, so an old catalogue is better than a late one. */
const freshTimeoutMs = 3000;

/** Fetches catalogues, and keeps the latest one of each scope and provider in memory and on disk. */
export class CatalogSnapshots {
  readonly #context: CatalogContext;
  readonly #deps: CatalogSnapshotsDeps;
  readonly #snapshots = new Map<string, ModelCatalogSnapshot>();
  readonly #refreshes = new SingleFlight<string, ModelCatalogSnapshot>();
  readonly #startedLive = new Set<string>();

  constructor(context: CatalogContext, deps: CatalogSnapshotsDeps) {
    this.#context = context;
    this.#deps = deps;
  }

  isRefreshing(options: CatalogReadOptions): boolean {
    return this.#refreshes.isRunning(refreshKeyOf(this.#captureTarget(options)));
  }

  /** Returns the snapshot from memory or disk, without asking the server. */
  findKnown(): Promise<ModelCatalogSnapshot | undefined> {
    return this.#findKnown(this.#captureTarget({}));
  }

  /** The snapshot still includes the models that the organisation does not allow. */
  async read(options: CatalogReadOptions): Promise<ModelCatalogSnapshot> {
    const { signal, forceRefresh } = options;
    signal?.throwIfAborted();
    const target = this.#captureTarget(options);
    const isLive = forceRefresh || this.#mustStartLive(target);
    const strategy = isLive ? 'live' : (options.strategy ?? 'cache');
    const known = await this.#findKnown(target);
    signal?.throwIfAborted();
    this.#context.assertCurrent(target.generation);
    const isFresh = known && !known.stale && Date.now() - Date.parse(known.fetchedAt) < freshForMs;
    if (known && isFresh && strategy !== 'live') return known;

    const refresh = this.#refreshes.run(refreshKeyOf(target), () => this.#refresh(target));
    if (known && strategy === 'cache') {
      refresh.catch((error: unknown) => this.#markStale(target, error));
      return known;
    }
    try {
      if (!known || strategy === 'live') return await untilAborted(refresh, signal);
      const limits = { signal, what: 'Model catalog refresh' };
      return await withDeadline(freshTimeoutMs, () => refresh, limits);
    } catch (error) {
      signal?.throwIfAborted();
      const stale = this.#markStale(target, error);
      if (!stale) throw error;
      return stale;
    }
  }

  #mustStartLive(target: Target): boolean {
    const key = refreshKeyOf(target);
    if (!this.#deps.startsWithLiveRead?.() || this.#startedLive.has(key)) return false;
    this.#startedLive.add(key);
    return true;
  }

  async #refresh(target: Target): Promise<ModelCatalogSnapshot> {
    const { scope, provider, cacheKey, generation } = target;
    const assertCurrent = (): void => this.#context.assertCurrent(generation);
    const { signal } = this.#context;
    const fetched = await provider.fetch({ scope, signal }).finally(assertCurrent);
    const normalized = normalizeCatalog(fetched.response, fetched.catalogVersion);
    if (!normalized) {
      throw new ModelCatalogError('model_catalog_schema_invalid', 'The response is not a catalog');
    }
    const snapshot = createModelCatalogSnapshot({
      normalized,
      scope,
      fetchedAt: new Date().toISOString(),
      confirmedAt: fetched.confirmedAt,
      source: 'remote',
      stale: false,
    });
    if (snapshot.models.length === 0 && !this.#isDeliberatelyEmpty(snapshot)) {
      const reason = 'Model catalog contains no usable models';
      throw new ModelCatalogError('model_catalog_schema_invalid', reason);
    }
    try {
      await writeStoredCatalog(this.#fileOf(target), snapshot, assertCurrent);
    } catch (error) {
      this.#deps.log.warn('Failed to store the model catalog', { error: errorMessage(error) });
    }
    assertCurrent();
    this.#snapshots.set(cacheKey, snapshot);
    this.#deps.onRefreshed(snapshot.models.length);
    return snapshot;
  }

  /** A malformed list also comes out empty, but must not replace the cached one. */
  #isDeliberatelyEmpty({ rawSceneMap, issues, scope: { scene } }: ModelCatalogSnapshot): boolean {
    return (
      this.#deps.mayBecomeEmpty() &&
      scene in rawSceneMap &&
      !issues.some((issue) => issue.scene === scene)
    );
  }

  async #findKnown(target: Target): Promise<ModelCatalogSnapshot | undefined> {
    const { cacheKey } = target;
    if (!this.#snapshots.has(cacheKey)) {
      const stored = await this.#readStored(target);
      // A refresh may have finished while the file was being read.
      if (stored && !this.#snapshots.has(cacheKey)) this.#snapshots.set(cacheKey, stored);
    }
    return this.#snapshots.get(cacheKey);
  }

  async #readStored(target: Target): Promise<ModelCatalogSnapshot | undefined> {
    try {
      const stored = await readStoredCatalog(this.#fileOf(target));
      return stored?.scope.scopeId === target.scope.scopeId ? stored : undefined;
    } catch (error) {
      const details = { error: errorMessage(error) };
      this.#deps.log.warn('Failed to read the stored model catalog', details);
      return undefined;
    }
  }

  /** Returns the known snapshot marked as stale, or undefined if there is none or the context has changed. */
  #markStale(target: Target, refreshError: unknown): ModelCatalogSnapshot | undefined {
    this.#deps.log.warn('Model catalog refresh failed', { error: errorMessage(refreshError) });
    const known = this.#snapshots.get(target.cacheKey);
    if (!known || !this.#context.isCurrent(target.generation)) return undefined;
    const stale = Object.freeze<ModelCatalogSnapshot>({
      ...known,
      stale: true,
      refreshStatus: 'failed',
      refreshError,
    });
    this.#snapshots.set(target.cacheKey, stale);
    return stale;
  }

  #captureTarget({ scene = defaultScene, providerId }: CatalogReadOptions): Target {
    const generation = this.#context.captureGeneration();
    const scope = this.#context.captureScope(scene);
    const provider = this.#context.getProvider(providerId);
    // Existing files of the default provider are named after the scope alone.
    const isDefault = provider.id === defaultCatalogProviderId;
    const cacheKey = isDefault ? scope.scopeId : canonicalJsonDigest([scope.scopeId, provider.id]);
    return { scope, provider, cacheKey, generation };
  }

  #fileOf({ scope, cacheKey }: Target): string {
    return this.#deps.fileOf(scope.dataNamespace, cacheKey);
  }
}

/** A reader must not join a refresh of an earlier generation, because its result will be discarded. */
function refreshKeyOf({ generation, cacheKey }: Target): string {
  return `${generation}:${cacheKey}`;
}
