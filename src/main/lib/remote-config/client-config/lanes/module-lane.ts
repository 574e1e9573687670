import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { errorMessage } from '#shared/errors.ts';
import { deepFreeze } from '#shared/profile/merge.ts';
import { retryDelay } from '../../transport.ts';
import type { Activation, RefreshStatus } from '../activation.ts';
import type { ModulePhase, ModuleRegistration } from '../adapter-registry.ts';
import type { CacheScope, FetchErrorClass } from '../sources/source-strategy.ts';
import type { RefreshOutcome, RefreshReceipts, ResultOrigin } from './receipts.ts';
import { decideServerRevision } from './server-revision.ts';

export type RefreshMode = 'force' | 'if-due' | 'respect-backoff';

interface LaneSnapshot {
  value: unknown;
  serverRevision?: string;
  generation: number;
  fetchedAt: number;
  contentHash: string;
}

interface ModuleLaneDeps {
  activation: Activation;
  receipts: RefreshReceipts;
  registration: ModuleRegistration;
  scope: CacheScope;
}

/** Holds the value of one module of one source, with its deadlines in monotonic time. */
export class ModuleLane {
  readonly #deps: ModuleLaneDeps;
  #snapshot: LaneSnapshot | undefined;
  #lastAttemptMonotonic: number | undefined;
  #failures = 0;
  /** Undefined until the lane is activated. */
  #phase: ModulePhase | undefined;
  /** True while the value has failed to reach the module cache. */
  #nonDurable = false;
  /** False if the module refused to start or does not apply. */
  isActive = false;
  nextRefreshMonotonic: number | undefined;
  hardExpiryMonotonic: number | undefined;

  constructor(deps: ModuleLaneDeps) {
    this.#deps = deps;
  }

  get registration(): ModuleRegistration {
    return this.#deps.registration;
  }

  /** Starts the lane once and returns whether it is usable. */
  activateModuleLane(): boolean {
    const { activation, registration, scope } = this.#deps;
    if (this.#phase) return this.isActive;
    if (registration.isApplicable?.(scope) === false) {
      this.#publishModuleState('not-applicable');
      return false;
    }
    this.isActive = activation.registry.activateModule(registration, scope);
    this.#phase = this.isActive ? 'loading' : 'unavailable';
    if (this.isActive) this.useStorage();
    return this.isActive;
  }

  /** Restores the value from the module cache, or stores the one that arrived before the cache was usable. */
  useStorage(): void {
    if (this.#snapshot) this.#persistModuleSnapshot();
    else this.#bootstrapModuleFromCache();
  }

  shouldRefreshModule(mode: RefreshMode): boolean {
    if (mode === 'force') return true;
    const now = this.#deps.activation.monotonicNow();
    const isDue = this.nextRefreshMonotonic === undefined || this.nextRefreshMonotonic <= now;
    if (mode === 'if-due') return isDue;
    const elapsed = now - (this.#lastAttemptMonotonic ?? -Infinity);
    const { minimumAttemptIntervalMs = 0 } = this.registration.refreshPolicy;
    if (elapsed >= 0 && elapsed < minimumAttemptIntervalMs) return false;
    return this.#failures === 0 || isDue;
  }

  noteAttempt(): void {
    this.#lastAttemptMonotonic = this.#deps.activation.monotonicNow();
  }

  /** Brings the next pull forward to `deadline`, if this lane falls back to pulling. */
  fallBackToPull(deadline: number): void {
    if (this.registration.syncMode !== 'push-primary-with-pull-fallback') return;
    this.nextRefreshMonotonic = Math.min(this.nextRefreshMonotonic ?? deadline, deadline);
  }

  /** Marks a lane without a value as unavailable, because nothing will deliver one. */
  giveUpWaiting(): void {
    if (!this.#snapshot) this.#publishModuleState('unavailable');
  }

  acceptModuleSnapshot(
    raw: unknown,
    revision: string | undefined,
    origin: ResultOrigin,
  ): RefreshStatus {
    const { activation, registration } = this.#deps;
    const refuse = (reason: string): RefreshStatus => {
      activation.log.warn('Failed to accept a client config module', { ...this.#ids, reason });
      return this.handleModuleFailure('transient', origin);
    };
    const prepared = registration.prepare(raw ?? null);
    if (!prepared.ok) return refuse(prepared.reason);
    const held = this.#snapshot;
    const contentHash = canonicalJsonDigest(this.#serialize(prepared.value));
    const decision = decideServerRevision(held, revision, contentHash);
    if (decision !== 'accept' && decision !== 'confirm') return refuse(decision);

    const kept = decision === 'confirm' ? held : undefined;
    this.#hold({
      value: kept ? kept.value : prepared.value,
      generation: kept?.generation ?? (held?.generation ?? 0) + 1,
      serverRevision: revision,
      fetchedAt: activation.now(),
      contentHash,
    });
    this.#failures = 0;
    this.nextRefreshMonotonic = this.#canPull ? activation.nextPollDeadline() : undefined;
    // Without an age limit, a mere confirmation changes nothing that is worth storing.
    if (!kept || this.#nonDurable || this.hardExpiryMonotonic !== undefined)
      this.#persistModuleSnapshot();
    if (!kept || this.#phase !== 'ready') this.#publishModuleState('ready');
    const kind = kept ? 'unchanged' : 'applied';
    this.#complete(origin, { kind, projection: this.#snapshot?.value });
    return kind;
  }

  /** Records a failed attempt and sets the time of the next one. The held value stays. */
  handleModuleFailure(failureKind: FetchErrorClass, origin: ResultOrigin): 'failed' {
    const { activation, registration } = this.#deps;
    this.#failures += 1;
    const delays =
      failureKind === 'transient' ? registration.refreshPolicy.failureRetryDelaysMs : [];
    const wait = retryDelay(delays, this.#failures) ?? activation.defaultPollIntervalMs;
    this.nextRefreshMonotonic = this.#canPull ? activation.monotonicNow() + wait : undefined;
    if (this.#phase === 'loading') this.#publishModuleState('unavailable');
    else if (this.#phase === 'ready') this.#publishModuleState('stale');
    this.#complete(origin, { kind: 'failed', failureKind });
    return 'failed';
  }

  /** Makes the lane unavailable if its value is too old. It keeps the value. */
  expireIfStale(): void {
    const { activation } = this.#deps;
    if (
      this.hardExpiryMonotonic === undefined ||
      this.hardExpiryMonotonic > activation.monotonicNow()
    )
      return;
    this.hardExpiryMonotonic = undefined;
    if (this.#phase === 'unavailable') return;
    this.#publishModuleState('unavailable');
    activation.log.warn('Client config module reached hard expiry', this.#ids);
  }

  get #canPull(): boolean {
    return this.registration.syncMode !== 'push-only';
  }

  get #ids() {
    return { sourceId: this.registration.sourceId, moduleKey: this.registration.moduleKey };
  }

  get #cache() {
    const isPersisted = this.registration.cachePolicy.persistence === 'module-table';
    return isPersisted ? this.#deps.activation.moduleCache() : undefined;
  }

  #bootstrapModuleFromCache(): void {
    const record = this.#cache?.read({ ...this.#ids, scope: this.#deps.scope });
    if (!record || canonicalJsonDigest(record.payload ?? null) !== record.contentHash) return;
    const { payload, ...stored } = record;
    const prepared = this.registration.prepare(payload);
    if (!prepared.ok) return;
    this.#hold({ ...stored, value: prepared.value });
    this.expireIfStale();
    if (this.#phase === 'unavailable') return;
    this.#publishModuleState('stale');
    this.#complete('cache-restore', { kind: 'applied', projection: prepared.value });
  }

  #hold(snapshot: LaneSnapshot): void {
    const { now, monotonicNow } = this.#deps.activation;
    const { maxAgeMs } = this.registration.cachePolicy;
    this.#snapshot = snapshot;
    const ageMs = Math.max(0, now() - snapshot.fetchedAt);
    this.hardExpiryMonotonic =
      maxAgeMs === undefined ? undefined : monotonicNow() + maxAgeMs - ageMs;
  }

  #persistModuleSnapshot(): void {
    const { activation, scope } = this.#deps;
    if (!this.#snapshot) return;
    const { value, generation, fetchedAt, contentHash } = this.#snapshot;
    const record = { generation, fetchedAt, contentHash, payload: this.#serialize(value) };
    void this.#cache?.write({ ...this.#ids, scope }, record).then(
      () => (this.#nonDurable = false),
      (error: unknown) => {
        this.#nonDurable = true;
        const data = { ...this.#ids, error: errorMessage(error) };
        activation.log.warn('Failed to persist client config module cache', data);
      },
    );
  }

  #serialize(value: unknown): unknown {
    return deepFreeze(
      this.#deps.activation.registry.serializeModule(this.registration, value) ?? null,
    );
  }

  #publishModuleState(phase: ModulePhase): void {
    const { activation, registration, scope } = this.#deps;
    this.#phase = phase;
    activation.registry.publishModuleState(registration, {
      phase,
      scope,
      value: this.#snapshot?.value,
    });
  }

  #complete(origin: ResultOrigin, outcome: RefreshOutcome): void {
    const { activation, receipts, scope } = this.#deps;
    const stamp = { ...this.#ids, scope, epoch: activation.epoch };
    receipts.completeModuleRefreshReceipt(stamp, origin, outcome);
  }
}
