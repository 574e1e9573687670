import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorMessage } from '#shared/errors.ts';
import { deepFreeze } from '#shared/profile/merge.ts';
import { retryDelay } from '../transport.ts';
import type { Activation, RefreshStatus } from './activation.ts';
import type { PreparedConfig } from './adapter-registry.ts';
import type { ClientConfigDiskCache, FullSnapshot } from './disk-cache.ts';
import {
  classifyFetchError,
  type ClientConfig,
  type SourceContext,
  type SourceStrategy,
} from './sources/source-strategy.ts';

export type SnapshotCache = Pick<ClientConfigDiskCache, keyof ClientConfigDiskCache>;

interface PrimarySourceDeps {
  activation: Activation;
  strategy: SourceStrategy;
  context: SourceContext;
  cache: SnapshotCache;
  onReadiness: (phase: 'ready' | 'unavailable') => void;
}

const failureRetryDelaysMs = [5000, 15_000, 60_000, 300_000];

/** Holds the full snapshot of one identity, restores it from the disk cache and keeps it fresh. */
export class PrimarySource {
  readonly #deps: PrimarySourceDeps;
  readonly #refreshes = new KeyedMutex();
  #currentSnapshot: FullSnapshot | undefined;
  #nextFullRefreshMonotonic: number | undefined;
  #failures = 0;

  constructor(deps: PrimarySourceDeps) {
    this.#deps = deps;
  }

  get serverVersion(): number | undefined {
    return this.#currentSnapshot?.serverVersion;
  }

  /** The monotonic time of the next full refresh. There is none while a refresh runs. */
  get deadline(): number | undefined {
    return this.#refreshes.isBusy('') ? undefined : this.#nextFullRefreshMonotonic;
  }

  bootstrapFromCache(): void {
    const { cache, context, activation, onReadiness } = this.#deps;
    const snapshot = cache.readClientConfigCache(context.scope);
    if (!snapshot) return;
    const discard = (message: string): void => {
      activation.log.warn(message);
      cache.clearClientConfigCache(context.scope);
    };
    if (canonicalJsonDigest(snapshot.config) !== snapshot.contentHash) {
      return discard('Client config cache fingerprint mismatch, discarding');
    }
    if (!this.#applyPreparedSnapshot(this.#prepareSnapshot(snapshot))) {
      return discard('Client config cache rejected by current adapters');
    }
    this.#currentSnapshot = snapshot;
    activation.log.info('Client config cache applied', { generation: snapshot.generation });
    onReadiness('ready');
  }

  refreshNow(): Promise<RefreshStatus> {
    return this.#refresh();
  }

  /** Refreshes only the given modules if the source can do that, and otherwise the whole document. */
  refreshModulesNow(moduleKeys: readonly string[]): Promise<RefreshStatus> {
    const { selectiveRefreshModules: refreshable = [] } = this.#deps.strategy;
    const { log } = this.#deps.activation;
    if (!this.#currentSnapshot || refreshable.length === 0) return this.#refresh();
    const requestedModules = moduleKeys.map((key) => key.trim()).filter(Boolean);
    const modules = refreshable.filter((key) => requestedModules.includes(key));
    if (modules.length === 0) {
      log.warn('Client config selective refresh contained no supported modules, falling back', {
        requestedModules,
      });
      return this.#refresh();
    }
    const ignoredModules = requestedModules.filter((key) => !refreshable.includes(key));
    if (ignoredModules.length > 0) {
      log.warn('Client config selective refresh ignored unsupported modules', { ignoredModules });
    }
    return this.#refresh(modules);
  }

  /** Never joins a running refresh, whose answer may be older than the change that the caller knows of. */
  #refresh(modules?: readonly string[]): Promise<RefreshStatus> {
    const { activation } = this.#deps;
    return this.#refreshes
      .run('', () => (activation.signal.aborted ? 'stale' : this.#fetchAndAccept(modules)))
      .finally(activation.scheduleCoordinator);
  }

  async #fetchAndAccept(modules?: readonly string[]): Promise<RefreshStatus> {
    const { strategy, context, activation, onReadiness } = this.#deps;
    const { signal, log } = activation;
    let status: RefreshStatus = 'failed';
    let isRetryable = true;
    try {
      const { serverVersion } = this;
      const result = await strategy.fetch(context, { serverVersion, modules, signal });
      if (signal.aborted) return 'stale';
      status =
        result.kind === 'ok'
          ? await this.#accept(result.config, result.serverVersion, modules)
          : result.kind;
    } catch (error) {
      if (signal.aborted) return 'stale';
      isRetryable = classifyFetchError(error) !== 'non-retryable';
      log.warn('Failed to fetch the client config', { error: errorMessage(error) });
    }
    if (signal.aborted) return 'stale';
    this.#failures = status === 'failed' && isRetryable ? this.#failures + 1 : 0;
    const wait = retryDelay(failureRetryDelaysMs, this.#failures);
    if (wait) this.#nextFullRefreshMonotonic = activation.monotonicNow() + wait;
    else if (!modules) this.#nextFullRefreshMonotonic = activation.nextPollDeadline();
    if (!this.#currentSnapshot) onReadiness('unavailable');
    return status;
  }

  async #accept(
    fetched: ClientConfig,
    version: number | undefined,
    modules?: readonly string[],
  ): Promise<RefreshStatus> {
    const prior = this.#currentSnapshot;
    const config = modules ? replaceModules(prior?.config ?? {}, fetched, modules) : fetched;
    const contentHash = canonicalJsonDigest(config);
    if (!this.#isServerVersionAcceptable(version, contentHash)) return 'failed';
    const isUnchanged = contentHash === prior?.contentHash;
    const snapshot = deepFreeze({
      generation: (prior?.generation ?? 0) + (isUnchanged ? 0 : 1),
      // The other modules are still those of the prior version, so the next full refresh must not be skipped.
      serverVersion: modules ? prior?.serverVersion : version,
      fetchedAt: this.#deps.activation.now(),
      contentHash,
      config,
    });
    if (!isUnchanged && !this.#applyPreparedSnapshot(this.#prepareSnapshot(snapshot), prior)) {
      return 'failed';
    }
    this.#currentSnapshot = snapshot;
    if (!isUnchanged) this.#deps.onReadiness('ready');
    await this.#persist(snapshot);
    return isUnchanged ? 'unchanged' : 'applied';
  }

  #isServerVersionAcceptable(version: number | undefined, contentHash: string): boolean {
    const { serverVersion: currentVersion, contentHash: currentHash } = this.#currentSnapshot ?? {};
    const reject = (message: string, data?: object): false => {
      this.#deps.activation.log.warn(message, data);
      return false;
    };
    if (currentVersion === undefined) return true;
    if (version === undefined) {
      return reject('Versioned client config response lost server version, rejected');
    }
    if (version < currentVersion) {
      const data = { currentVersion, incomingVersion: version };
      return reject('Client config server version regressed, rejected', data);
    }
    if (version === currentVersion && contentHash !== currentHash) {
      const message = 'Client config content changed without version increment, rejected';
      return reject(message, { version });
    }
    return true;
  }

  #prepareSnapshot({
    config,
    generation,
    serverVersion,
  }: FullSnapshot): PreparedConfig | undefined {
    const { activation, context, strategy } = this.#deps;
    const { payloadKind, profileProjection } = strategy;
    const { orgId, edition } = context;
    const details = { payloadKind, profileProjection, orgId, edition, generation, serverVersion };
    const prepared = activation.registry.prepare(config, details);
    if (prepared.ok) return prepared.value;
    activation.log.warn('Failed to prepare the client config', { reason: prepared.reason });
    return undefined;
  }

  /** Applies a prepared document. If an adapter refuses it, the others are returned to the prior one. */
  #applyPreparedSnapshot(prepared: PreparedConfig | undefined, prior?: FullSnapshot): boolean {
    const { activation, context, onReadiness } = this.#deps;
    const { registry, log, signal } = activation;
    if (!prepared) return false;
    if (registry.apply(prepared)) return true;
    log.error('Client config application failed, restoring prior snapshot');
    const restored = prior && this.#prepareSnapshot(prior);
    if (restored && registry.apply(restored)) return false;
    this.#currentSnapshot = undefined;
    registry.reset();
    if (!registry.activate(context) && !signal.aborted) onReadiness('unavailable');
    return false;
  }

  async #persist(snapshot: FullSnapshot): Promise<void> {
    const { cache, context, activation } = this.#deps;
    try {
      await cache.writeClientConfigCache(context.scope, snapshot);
      await cache.pruneClientConfigCache(context.scope);
    } catch (error) {
      activation.log.warn('Failed to write client config cache', { error: errorMessage(error) });
    }
  }
}

/** Takes `modules` from `fetched` and the rest from `held`. A module that `fetched` lacks is removed. */
function replaceModules(held: ClientConfig, fetched: ClientConfig, modules: readonly string[]) {
  return Object.fromEntries([
    ...Object.entries(held).filter(([key]) => !modules.includes(key)),
    ...Object.entries(fetched).filter(([key]) => modules.includes(key)),
  ]);
}
