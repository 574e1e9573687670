import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { Activation, RefreshStatus } from './activation.ts';
import type { ClientConfigAdapterRegistry } from './adapter-registry.ts';
import type { RefreshMode } from './lanes/module-lane.ts';
import { ModuleSource } from './lanes/module-source.ts';
import { type ModuleRefreshReceipt, RefreshReceipts } from './lanes/receipts.ts';
import type { ModuleCacheRepository } from './module-cache.ts';
import { PrimarySource, type SnapshotCache } from './primary-source.ts';
import {
  type CacheScope,
  type IdentityContext,
  resolveSourceContext,
  type SourceStrategy,
} from './sources/source-strategy.ts';

const DEFAULT_POLL_INTERVAL_MS = 10 * 60_000;
/** Deadlines are checked at least this often, because timers stand still while the computer sleeps. */
const MAX_TIMER_DELAY_MS = 60_000;

interface ClientConfigServiceOptions {
  registry: ClientConfigAdapterRegistry;
  /** Returns the sources of an identity, the primary one first. */
  resolveStrategies: (context: IdentityContext) => SourceStrategy[];
  cache: SnapshotCache;
  moduleCacheRepository: ModuleCacheRepository;
  log: CategoryLogger;
  now?: () => number;
  monotonicNow?: () => number;
  random?: () => number;
  /** If false, nothing is refreshed unless a caller asks. */
  pollingEnabled?: boolean;
  defaultPollIntervalMs?: number;
  /** Whether the module cache may be used from the start. */
  storageReady?: boolean;
}

/** Tells the application platform whether the identity's configuration is in force. */
interface ConfigReadiness {
  readonly phase: 'unresolved' | 'loading' | 'ready' | 'unavailable';
  readonly generation: number;
  readonly scope?: Readonly<CacheScope>;
  readonly source?: string;
  readonly identityChangeReason?: string;
}

interface ServedIdentity {
  identityKey: string;
  ended: AbortController;
  primary?: PrimarySource;
  moduleSources: Map<string, ModuleSource>;
}

/** Fetches the configuration of the signed-in identity, hands it to the features and keeps it fresh. */
export class ClientConfigService {
  readonly #options: Required<ClientConfigServiceOptions>;
  readonly #receipts = new RefreshReceipts();
  readonly #readinessChanged: Emitter<ConfigReadiness>;
  #readiness: ConfigReadiness = Object.freeze({ phase: 'unresolved', generation: 0 });
  #lifecycleEpoch = 0;
  #current: ServedIdentity | undefined;
  #coordinatorTimer: NodeJS.Timeout | undefined;

  constructor(options: ClientConfigServiceOptions) {
    this.#options = {
      now: Date.now,
      monotonicNow: () => performance.now(),
      random: Math.random,
      pollingEnabled: true,
      defaultPollIntervalMs: DEFAULT_POLL_INTERVAL_MS,
      storageReady: false,
      ...options,
    };
    this.#readinessChanged = new Emitter((error) =>
      options.log.warn('Client config projection listener failed', { error: errorMessage(error) }),
    );
    options.registry.seal();
  }

  get nkappConfigReadiness(): ConfigReadiness {
    return this.#readiness;
  }

  /** The version of the primary source's document that is in force. */
  get serverVersion(): number | undefined {
    return this.#current?.primary?.serverVersion;
  }

  /** Serves `identity` from now on. Its cached configuration applies before this returns. */
  activateIdentity(identity: IdentityContext, reason: string): void {
    if (this.#current?.identityKey === identity.identityKey) return;
    if (this.#current) this.deactivateCurrentIdentity(reason);
    const { identityKey } = identity;
    const served: ServedIdentity = {
      identityKey,
      ended: new AbortController(),
      moduleSources: new Map(),
    };
    this.#current = served;
    const activation = this.#createActivation(served.ended.signal);
    const strategies = this.#options.resolveStrategies(identity);
    served.primary = this.#startPrimarySource(activation, strategies[0], identity);
    for (const strategy of strategies) {
      const context = resolveSourceContext(strategy, identity);
      if (!context) continue;
      const source = new ModuleSource({ activation, receipts: this.#receipts, strategy, context });
      served.moduleSources.set(strategy.id, source);
      source.start();
    }
    this.#scheduleCoordinator();
  }

  /** Withdraws the identity's configuration from the features and drops everything still under way. */
  deactivateCurrentIdentity(reason: string): void {
    const served = this.#current;
    this.#current = undefined;
    this.#lifecycleEpoch += 1;
    served?.ended.abort();
    clearTimeout(this.#coordinatorTimer);
    this.#receipts.clear();
    this.#publishNkappConfigReadiness('unresolved', undefined, reason);
    if (!served) return;
    this.#options.registry.resetModules();
    this.#options.registry.reset();
  }

  /** Allows the use of the module cache. */
  markStorageReady(): void {
    this.#options.storageReady = true;
    for (const source of this.#current?.moduleSources.values() ?? []) source.useStorage();
    this.#scheduleCoordinator();
  }

  async refreshNow(): Promise<RefreshStatus> {
    return this.#current?.primary?.refreshNow() ?? 'skipped';
  }

  async refreshModulesNow(moduleKeys: readonly string[]): Promise<RefreshStatus> {
    return this.#current?.primary?.refreshModulesNow(moduleKeys) ?? 'skipped';
  }

  async requestModuleRefresh(
    sourceId: string,
    moduleKey: string,
    mode: RefreshMode,
    reason: string,
  ): Promise<RefreshStatus> {
    const source = this.#current?.moduleSources.get(sourceId);
    return source?.requestModuleRefresh(moduleKey, mode, reason) ?? 'skipped';
  }

  /** Requests a refresh and resolves with a receipt that says where its result came from. */
  awaitModuleRefresh(
    sourceId: string,
    moduleKey: string,
    mode: RefreshMode,
    reason = 'manual',
  ): Promise<ModuleRefreshReceipt> {
    const scope = this.#current?.moduleSources.get(sourceId)?.scope;
    return this.#receipts.await({ sourceId, moduleKey, scope, epoch: this.#lifecycleEpoch }, () =>
      this.requestModuleRefresh(sourceId, moduleKey, mode, reason),
    );
  }

  #createActivation(signal: AbortSignal): Activation {
    const { registry, now, monotonicNow, random, defaultPollIntervalMs, log } = this.#options;
    return {
      epoch: this.#lifecycleEpoch,
      signal,
      registry,
      moduleCache: () =>
        this.#options.storageReady ? this.#options.moduleCacheRepository : undefined,
      now,
      monotonicNow,
      defaultPollIntervalMs,
      nextPollDeadline: () => monotonicNow() + defaultPollIntervalMs * (0.9 + 0.2 * random()),
      scheduleCoordinator: () => this.#scheduleCoordinator(),
      log,
    };
  }

  #startPrimarySource(
    activation: Activation,
    strategy: SourceStrategy | undefined,
    identity: IdentityContext,
  ): PrimarySource | undefined {
    const context = strategy && resolveSourceContext(strategy, identity);
    const onReadiness = (phase: ConfigReadiness['phase']): void =>
      this.#publishNkappConfigReadiness(phase, context?.scope);
    if (!activation.registry.activate(identity) || !strategy || !context) {
      onReadiness('unavailable');
      return undefined;
    }
    onReadiness('loading');
    const { cache } = this.#options;
    const primary = new PrimarySource({ activation, strategy, context, cache, onReadiness });
    primary.bootstrapFromCache();
    void primary.refreshNow();
    return primary;
  }

  /** Sets the one timer to the earliest deadline. */
  #scheduleCoordinator(): void {
    const { pollingEnabled, monotonicNow } = this.#options;
    if (!pollingEnabled || !this.#current) return;
    clearTimeout(this.#coordinatorTimer);
    const { primary, moduleSources } = this.#current;
    const deadlines = [
      primary?.deadline,
      ...[...moduleSources.values()].flatMap((source) => source.deadlines),
    ];
    const earliest = Math.min(...deadlines.filter((deadline) => deadline !== undefined));
    if (earliest === Infinity) return;
    const wait = Math.min(Math.max(0, earliest - monotonicNow()), MAX_TIMER_DELAY_MS);
    this.#coordinatorTimer = setTimeout(() => this.#runCoordinator(), wait).unref();
  }

  #runCoordinator(): void {
    const now = this.#options.monotonicNow();
    const { primary, moduleSources } = this.#current ?? {};
    if ((primary?.deadline ?? Infinity) <= now) void primary?.refreshNow();
    for (const source of moduleSources?.values() ?? []) source.runDueWork(now);
    this.#scheduleCoordinator();
  }

  #publishNkappConfigReadiness(
    phase: ConfigReadiness['phase'],
    scope?: CacheScope,
    identityChangeReason?: string,
  ): void {
    this.#readiness = Object.freeze({
      phase,
      generation: this.#lifecycleEpoch,
      ...(scope && { scope: Object.freeze({ ...scope }), source: scope.sourceId }),
      ...(identityChangeReason && { identityChangeReason }),
    });
    this.#readinessChanged.emit(this.#readiness);
  }
}
