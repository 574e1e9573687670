import { CHANNEL } from '#main/lib/config/release.ts';
import { jsonDigest } from '#main/lib/system/digest.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { normalizeCatalog, type NormalizedCatalog } from './catalog-response.ts';
import type { ModelCatalogEnvelope, ModelCatalogScope } from './catalog-scope.ts';
import { createModelCatalogSnapshot, type ModelCatalogSnapshot } from './catalog-snapshot.ts';
import { readStoredCatalog, writeStoredCatalog } from './catalog-store.ts';
import { ModelCatalogError } from './model-catalog-error.ts';
import {
  captureModelCatalogRefreshBoundary,
  type CatalogAccount,
  type CatalogEndpoint,
  type ModelCatalogRefreshBoundary,
} from './refresh-boundary.ts';

export interface CatalogSnapshotsOptions {
  /** Who is signed in; fails while that is nobody, or not certain. */
  captureIdentity: () => LocalIdentityScope;
  getAccount: () => CatalogAccount;
  getProfileId: () => string;
  getEndpoint: () => CatalogEndpoint;
  /** Everything else on which the answer of the server depends. */
  getConfiguration: () => unknown;
  /** The answer of the server, as it comes. */
  fetchCatalog: (scene: string) => Promise<unknown>;
  /** Where a catalogue is kept for the next start. */
  fileOf: (identityKey: string, scopeId: string) => string;
  /** Whether an empty list of the server means that there are no models any more. */
  mayBecomeEmpty: () => boolean;
  /** The server has answered with a catalogue of so many models. */
  onRefreshed: (modelCount: number) => void;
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

export const defaultScene = 'nkwork';
const minute = 60_000;
const freshFor = 5 * minute;
/** Somebody waits for a turn to begin: an old catalogue is better than a late one. */
const freshDeadline = 3000;
const regions = ['us', 'sg', 'jp'] as const;

/** Gets the catalogue from the server, and keeps the last one of each scope in memory and on disk. */
export class CatalogSnapshots {
  readonly #options: CatalogSnapshotsOptions;
  readonly #snapshots = new Map<string, ModelCatalogSnapshot>();
  readonly #refreshes = new SingleFlight<string, ModelCatalogSnapshot>();

  constructor(options: CatalogSnapshotsOptions) {
    this.#options = options;
  }

  isRefreshing({ scope }: ModelCatalogSnapshot): boolean {
    return this.#refreshes.isRunning(scope.scopeId);
  }

  /** What there is without a wait for the server. */
  findKnown(scene = defaultScene): Promise<ModelCatalogSnapshot | undefined> {
    return this.#findKnown(this.#captureScope(scene));
  }

  /** With the models that the organisation does not allow. */
  async read({
    strategy = 'cache',
    scene = defaultScene,
  }: CatalogReadOptions): Promise<ModelCatalogSnapshot> {
    const scope = this.#captureScope(scene);
    const { scopeId } = scope;
    const known = await this.#findKnown(scope);
    const isFresh = known && !known.stale && Date.now() - Date.parse(known.fetchedAt) < freshFor;
    if (known && isFresh && strategy !== 'live') return known;

    const refresh = this.#refreshes.run(scopeId, () => this.#refresh(scope));
    if (known && strategy === 'cache') {
      refresh.catch((error: unknown) => this.#noteFailure(scopeId, error));
      return known;
    }
    try {
      if (!known || strategy === 'live') return await refresh;
      return await withDeadline(freshDeadline, () => refresh, { what: 'Model catalog refresh' });
    } catch (error) {
      const failed = this.#noteFailure(scopeId, error);
      if (!failed || errorCode(error) === 'model_route_catalog_scope_mismatch') throw error;
      return failed;
    }
  }

  async #refresh(scope: ModelCatalogScope): Promise<ModelCatalogSnapshot> {
    const { fetchCatalog, onRefreshed, log } = this.#options;
    const boundary = this.captureBoundary();
    const normalized = normalizeCatalog(await fetchCatalog(scope.scene));
    this.assertBoundary(boundary);
    if (!normalized) {
      throw new ModelCatalogError('model_catalog_schema_invalid', 'The answer is no model catalog');
    }
    const now = new Date().toISOString();
    const facts = { scope, fetchedAt: now, confirmedAt: now };
    const source = 'remote';
    const snapshot = createModelCatalogSnapshot({ normalized, ...facts, source, stale: false });
    if (snapshot.models.length === 0 && !this.#isMeantEmpty(normalized, scope)) {
      const reason = 'Model catalog contains no usable models';
      throw new ModelCatalogError('model_catalog_schema_invalid', reason);
    }
    this.#snapshots.set(scope.scopeId, snapshot);
    const { issues: _issues, rawUtilityRoutes, ...content } = normalized;
    const utilityRoutes = [...rawUtilityRoutes];
    try {
      const envelope = { schemaVersion: 1, ...facts, ...content, utilityRoutes } as const;
      await writeStoredCatalog(this.#fileOf(scope), envelope as ModelCatalogEnvelope);
    } catch (error) {
      log.warn('Model catalog could not be stored', { error: errorMessage(error) });
    }
    onRefreshed(snapshot.models.length);
    return snapshot;
  }

  /** A list that is damaged looks empty as well. */
  #isMeantEmpty({ rawSceneMap, issues }: NormalizedCatalog, { scene }: ModelCatalogScope): boolean {
    return (
      this.#options.mayBecomeEmpty() &&
      scene in rawSceneMap &&
      !issues.some((issue) => issue.scene === scene)
    );
  }

  async #findKnown(scope: ModelCatalogScope): Promise<ModelCatalogSnapshot | undefined> {
    const { scopeId } = scope;
    if (!this.#snapshots.has(scopeId)) {
      const stored = await this.#readStored(scope);
      // A refresh may have come first.
      if (stored && !this.#snapshots.has(scopeId)) this.#snapshots.set(scopeId, stored);
    }
    return this.#snapshots.get(scopeId);
  }

  async #readStored(scope: ModelCatalogScope): Promise<ModelCatalogSnapshot | undefined> {
    try {
      const stored = await readStoredCatalog(this.#fileOf(scope));
      if (stored?.scope.scopeId !== scope.scopeId) return undefined;
      const { utilityRoutes = [], subtaskModelKeys = {}, ...content } = stored;
      return createModelCatalogSnapshot({
        ...stored,
        normalized: { ...content, rawUtilityRoutes: utilityRoutes, subtaskModelKeys, issues: [] },
        source: 'last-known-good',
        stale: false,
      });
    } catch (error) {
      this.#options.log.warn('Stored model catalog is unreadable', { error: errorMessage(error) });
      return undefined;
    }
  }

  /** What is known goes on to count, but says that it is old. */
  #noteFailure(scopeId: string, refreshError: unknown): ModelCatalogSnapshot | undefined {
    const { log } = this.#options;
    log.warn('Model catalog refresh failed', { error: errorMessage(refreshError) });
    const known = this.#snapshots.get(scopeId);
    if (!known) return undefined;
    const failed = { ...known, stale: true, refreshStatus: 'failed', refreshError } as const;
    this.#snapshots.set(scopeId, failed);
    return failed;
  }

  #fileOf({ dataNamespace, scopeId }: ModelCatalogScope): string {
    return this.#options.fileOf(dataNamespace, scopeId);
  }

  #captureScope(scene: string): ModelCatalogScope {
    const { getAccount, getEndpoint, getProfileId } = this.#options;
    const { identityKey: dataNamespace } = this.#captureIdentity();
    const { endpointId, origin, region } = getEndpoint();
    const facts = {
      schemaVersion: 1,
      ...getAccount(),
      profileId: getProfileId(),
      dataNamespace,
      channel: CHANNEL,
      endpointId,
      endpointRegion: regions.find((known) => known === region) ?? 'fixed',
      scene,
    } as const;
    return { ...facts, scopeId: jsonDigest({ ...facts, origin }) };
  }

  captureBoundary(): ModelCatalogRefreshBoundary {
    const { getAccount, getProfileId, getEndpoint, getConfiguration } = this.#options;
    return captureModelCatalogRefreshBoundary({
      identity: this.#captureIdentity(),
      account: getAccount(),
      profileId: getProfileId(),
      endpoint: getEndpoint(),
      configuration: getConfiguration(),
    });
  }

  isCurrent({ identityKey, configurationKey }: ModelCatalogRefreshBoundary): boolean {
    const now = this.captureBoundary();
    return now.identityKey === identityKey && now.configurationKey === configurationKey;
  }

  assertBoundary(boundary: ModelCatalogRefreshBoundary): void {
    if (this.isCurrent(boundary)) return;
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
