import { errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { retryDelay } from '../../transport.ts';
import type { Activation, RefreshStatus } from '../activation.ts';
import {
  classifyFetchError,
  type FetchErrorClass,
  type SourceContext,
  type SourceStrategy,
} from '../sources/source-strategy.ts';
import { ModuleLane, type RefreshMode } from './module-lane.ts';
import type { RefreshReceipts } from './receipts.ts';

interface ModuleSourceDeps {
  activation: Activation;
  receipts: RefreshReceipts;
  strategy: SourceStrategy;
  context: SourceContext;
}

/** The lanes that the next refresh will cover. */
interface Batch {
  lanes: Set<ModuleLane>;
  reasons: Set<string>;
  done: Promise<Map<ModuleLane, RefreshStatus>>;
}

/** Feeds the lanes of one source by push and by pull, with at most one request under way. */
export class ModuleSource {
  readonly #deps: ModuleSourceDeps;
  readonly #moduleLanes: ModuleLane[];
  #pendingFlush: Batch | undefined;
  /** Settles when the last queued refresh has ended. Undefined while there is none. */
  #lastRun: Promise<unknown> | undefined;
  #subscriptionFailures = 0;
  #nextSubscribeMonotonic: number | undefined;

  constructor(deps: ModuleSourceDeps) {
    const { activation, receipts, strategy, context } = deps;
    this.#deps = deps;
    this.#moduleLanes = activation.registry
      .modulesOf(strategy.id)
      .filter(({ moduleKey }) => !strategy.excludedModules?.includes(moduleKey))
      .map(
        (registration) =>
          new ModuleLane({ activation, receipts, registration, scope: context.scope }),
      );
  }

  get scope() {
    return this.#deps.context.scope;
  }

  /** The monotonic times at which this source has work to do. */
  get deadlines(): (number | undefined)[] {
    const pulls = this.#lastRun ? [] : this.#activeLanes.map((lane) => lane.nextRefreshMonotonic);
    return [
      ...pulls,
      ...this.#activeLanes.map((lane) => lane.hardExpiryMonotonic),
      this.#nextSubscribeMonotonic,
    ];
  }

  /** Restores the lanes from the cache and starts their first delivery. */
  start(): void {
    for (const lane of this.#moduleLanes) {
      if (lane.activateModuleLane() && lane.registration.syncMode === 'pull-primary') {
        void this.#queueModuleRefresh(lane, 'activation');
      }
    }
    if (this.#deps.strategy.subscribeSnapshots) this.#syncModuleSourceSubscription();
    else this.#handleMissingSubscriptionCapability();
  }

  useStorage(): void {
    for (const lane of this.#activeLanes) lane.useStorage();
  }

  async requestModuleRefresh(
    moduleKey: string,
    mode: RefreshMode,
    reason: string,
  ): Promise<RefreshStatus> {
    const lane = this.#findLane(moduleKey);
    return lane?.shouldRefreshModule(mode) ? this.#queueModuleRefresh(lane, reason) : 'skipped';
  }

  runDueWork(now: number): void {
    const isDue = (deadline: number | undefined): boolean => (deadline ?? Infinity) <= now;
    for (const lane of this.#activeLanes) lane.expireIfStale();
    const dueLanes = this.#lastRun
      ? []
      : this.#activeLanes.filter((lane) => isDue(lane.nextRefreshMonotonic));
    for (const lane of dueLanes) void this.#queueModuleRefresh(lane, 'scheduled');
    if (isDue(this.#nextSubscribeMonotonic)) this.#syncModuleSourceSubscription();
  }

  get #activeLanes(): ModuleLane[] {
    return this.#moduleLanes.filter((lane) => lane.isActive);
  }

  #findLane(moduleKey: string): ModuleLane | undefined {
    return this.#activeLanes.find((lane) => lane.registration.moduleKey === moduleKey);
  }

  /** Requests that arrive while a refresh runs are combined into the next one. */
  async #queueModuleRefresh(lane: ModuleLane, reason: string): Promise<RefreshStatus> {
    const batch = (this.#pendingFlush ??= this.#queueBatch());
    batch.lanes.add(lane);
    batch.reasons.add(reason);
    return (await batch.done).get(lane) ?? 'stale';
  }

  #queueBatch(): Batch {
    const lanes = new Set<ModuleLane>();
    const reasons = new Set<string>();
    const done = Promise.resolve(this.#lastRun)
      .then(() => {
        this.#pendingFlush = undefined;
        return this.#refreshModuleSource([...lanes], [...reasons].join(','));
      })
      .finally(() => {
        if (this.#lastRun === done) this.#lastRun = undefined;
        this.#deps.activation.scheduleCoordinator();
      });
    this.#lastRun = done;
    return { lanes, reasons, done };
  }

  /** Returns the status of each lane, or none if the identity has ended. Never rejects. */
  async #refreshModuleSource(
    lanes: ModuleLane[],
    reason: string,
  ): Promise<Map<ModuleLane, RefreshStatus>> {
    const { strategy, context, activation } = this.#deps;
    const { signal, log } = activation;
    const settle = (each: (lane: ModuleLane) => RefreshStatus) =>
      new Map(signal.aborted ? [] : lanes.map((lane) => [lane, each(lane)] as const));
    const fail = (kind: FetchErrorClass) =>
      settle((lane) => lane.handleModuleFailure(kind, 'network'));
    if (signal.aborted) return new Map();

    const modules = lanes.map((lane) => lane.registration.moduleKey);
    log.debug('Refreshing client config modules', { sourceId: strategy.id, modules, reason });
    for (const lane of lanes) lane.noteAttempt();
    try {
      const result = await strategy.fetch(context, { modules, signal });
      if (result.kind !== 'ok') return fail('transient');
      const revision = result.serverVersion?.toString();
      return settle((lane) =>
        lane.acceptModuleSnapshot(result.config[lane.registration.moduleKey], revision, 'network'),
      );
    } catch (error) {
      if (!signal.aborted) {
        const data = { sourceId: strategy.id, error: errorMessage(error) };
        log.warn('Failed to fetch client config modules', data);
      }
      return fail(classifyFetchError(error));
    }
  }

  #syncModuleSourceSubscription(): void {
    const lanes = this.#activeLanes;
    if (lanes.length === 0) return;
    this.#nextSubscribeMonotonic = undefined;
    // A pull covers a push that is late or never comes.
    const now = this.#deps.activation.monotonicNow();
    for (const lane of lanes)
      lane.fallBackToPull(now + lane.registration.refreshPolicy.requestTimeoutMs);
    this.#follow(lanes.map((lane) => lane.registration.moduleKey)).then(
      () => this.#handleModuleSubscriptionEnded('subscription completed'),
      (error: unknown) => this.#handleModuleSubscriptionEnded(errorMessage(error)),
    );
  }

  async #follow(modules: string[]): Promise<void> {
    const { strategy, context, activation } = this.#deps;
    const { signal } = activation;
    for await (const batch of strategy.subscribeSnapshots?.(context, { modules, signal }) ?? []) {
      if (signal.aborted) return;
      this.#acceptModuleSnapshotBatch(batch);
    }
  }

  #acceptModuleSnapshotBatch(batch: unknown): void {
    const { activation, strategy } = this.#deps;
    const warn = (what: string, moduleKey?: string): void => {
      const data = { sourceId: strategy.id, moduleKey };
      activation.log.warn(`Client config module subscription emitted ${what}`, data);
    };
    if (!isRecord(batch) || !isRecord(batch.modules)) return warn('an invalid snapshot batch');
    for (const [moduleKey, snapshot] of Object.entries(batch.modules)) {
      const lane = this.#findLane(moduleKey);
      if (!lane) {
        warn('an unregistered module', moduleKey);
      } else if (isRecord(snapshot) && typeof snapshot.revision === 'string') {
        lane.acceptModuleSnapshot(snapshot.value, snapshot.revision, 'push');
      } else {
        warn('an invalid snapshot', moduleKey);
        lane.handleModuleFailure('transient', 'push');
      }
    }
    this.#subscriptionFailures = 0;
    activation.scheduleCoordinator();
  }

  #handleModuleSubscriptionEnded(error: string): void {
    const { activation, strategy } = this.#deps;
    if (activation.signal.aborted) return;
    const now = activation.monotonicNow();
    this.#subscriptionFailures += 1;
    this.#nextSubscribeMonotonic = now + this.#getModuleSubscriptionRetryDelay();
    for (const lane of this.#activeLanes) lane.fallBackToPull(now);
    activation.log.warn('Client config module subscription ended', {
      sourceId: strategy.id,
      error,
    });
    activation.scheduleCoordinator();
  }

  #getModuleSubscriptionRetryDelay(): number {
    const delays = this.#activeLanes.map(
      ({ registration }) =>
        retryDelay(registration.refreshPolicy.failureRetryDelaysMs, this.#subscriptionFailures) ??
        this.#deps.activation.defaultPollIntervalMs,
    );
    return Math.min(...delays);
  }

  #handleMissingSubscriptionCapability(): void {
    const { activation, strategy } = this.#deps;
    const affected = this.#activeLanes.filter(
      (lane) => lane.registration.syncMode !== 'pull-primary',
    );
    if (affected.length === 0) return;
    for (const lane of affected) {
      if (lane.registration.syncMode === 'push-only') lane.giveUpWaiting();
      else lane.fallBackToPull(activation.monotonicNow());
    }
    activation.log.warn('Client config module source does not provide snapshot subscription', {
      sourceId: strategy.id,
    });
  }
}
