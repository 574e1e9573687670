import { CHANNEL } from '#main/lib/config/release.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { untilAborted } from '#shared/async/abort.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { type CatalogProvider, defaultCatalogProviderId } from './catalog-provider.ts';
import type { ModelCatalogScope } from './catalog-scope.ts';
import { ModelCatalogError } from './model-catalog-error.ts';
import {
  captureModelCatalogRefreshBoundary,
  type CatalogAccount,
  type CatalogEndpoint,
} from './refresh-boundary.ts';

export interface CatalogContextDeps {
  /** Throws unless a user is signed in with a calibrated identity. */
  captureIdentity: () => LocalIdentityScope;
  onIdentityChanged: (listener: () => void) => Dispose;
  /** How long a read may wait for the identity to be calibrated. */
  getCalibrationWaitMs: () => number;
  getAccount: () => CatalogAccount;
  getProfileId: () => string;
  getEndpoint: () => CatalogEndpoint;
  /** Returns every other setting that the server's response depends on. */
  getConfiguration: () => unknown;
  providers: readonly CatalogProvider[];
  /** Returns the provider that the profile has chosen, if any. */
  getProviderId: () => string | undefined;
}

const regions = ['us', 'sg', 'jp'] as const;

/** Tracks the identity, configuration and provider that catalogue data is valid for. */
export class CatalogContext {
  readonly #deps: CatalogContextDeps;
  #key: string | undefined;
  #generation = 0;
  #lifetime = new AbortController();

  constructor(deps: CatalogContextDeps) {
    this.#deps = deps;
  }

  /** Aborts when the current generation is found to have ended. */
  get signal(): AbortSignal {
    return this.#lifetime.signal;
  }

  /** Returns a counter that grows whenever the refresh boundary or the provider has changed. */
  captureGeneration(): number {
    const { getAccount, getProfileId, getEndpoint, getConfiguration, getProviderId } = this.#deps;
    const boundary = captureModelCatalogRefreshBoundary({
      identity: this.#captureIdentity(),
      account: getAccount(),
      profileId: getProfileId(),
      endpoint: getEndpoint(),
      configuration: getConfiguration(),
    });
    const key = JSON.stringify([boundary, getProviderId()]);
    if (key !== this.#key) {
      this.#key = key;
      this.#generation++;
      this.#lifetime.abort(contextChanged());
      this.#lifetime = new AbortController();
    }
    return this.#generation;
  }

  isCurrent(generation: number): boolean {
    return this.isIdentityReady() && this.captureGeneration() === generation;
  }

  assertCurrent(generation: number): void {
    if (!this.isCurrent(generation)) throw contextChanged();
  }

  isIdentityReady(): boolean {
    try {
      this.#deps.captureIdentity();
      return true;
    } catch {
      return false;
    }
  }

  /** Resolves once the identity is calibrated or the wait is over. In the second case the next capture throws. */
  async waitForIdentity(signal?: AbortSignal): Promise<void> {
    const waitMs = this.isIdentityReady() ? 0 : this.#deps.getCalibrationWaitMs();
    if (waitMs === 0) return;
    let unsubscribe: Dispose | undefined;
    const calibrated = new Promise<void>((resolve) => {
      unsubscribe = this.#deps.onIdentityChanged(() => {
        if (this.isIdentityReady()) resolve();
      });
    });
    try {
      await withDeadline(waitMs, (deadline) => untilAborted(calibrated, deadline), { signal });
    } catch {
      signal?.throwIfAborted();
    } finally {
      unsubscribe?.();
    }
  }

  getProvider(id = this.#deps.getProviderId() ?? defaultCatalogProviderId): CatalogProvider {
    const provider = this.#deps.providers.find((candidate) => candidate.id === id);
    if (provider) return provider;
    throw new ModelCatalogError('model_catalog_unavailable', `Unknown catalog provider "${id}"`);
  }

  captureScope(scene: string): ModelCatalogScope {
    const { getAccount, getEndpoint, getProfileId } = this.#deps;
    const { identityKey: dataNamespace } = this.#captureIdentity();
    const { endpointId, origin, region } = getEndpoint();
    const fields = {
      schemaVersion: 1,
      ...getAccount(),
      profileId: getProfileId(),
      dataNamespace,
      channel: CHANNEL,
      endpointId,
      endpointRegion: regions.find((known) => known === region) ?? 'fixed',
      scene,
    } as const;
    return { ...fields, scopeId: canonicalJsonDigest({ ...fields, origin }) };
  }

  #captureIdentity(): LocalIdentityScope {
    try {
      return this.#deps.captureIdentity();
    } catch (error) {
      const reason = errorCode(error) ?? errorMessage(error);
      throw new ModelCatalogError('model_catalog_identity_pending', reason, error);
    }
  }
}

function contextChanged(): ModelCatalogError {
  return new ModelCatalogError(
    'model_route_catalog_scope_mismatch',
    'Model catalog context changed during execution preparation',
  );
}
