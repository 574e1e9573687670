import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage, errorName, hasErrorCode } from '#shared/errors.ts';
import type {
  BrandMemoryFailure,
  BrandMemoryGenerationState,
  BrandMemoryJob,
} from '#shared/brand-memory/records.ts';
import { diagnosticText } from './diagnostic-text.ts';
import { BrandMemoryDataError, BrandModelMissing } from './errors.ts';
import type { GenerationSpec, SpecSource } from './generation-spec.ts';
import { shareBrandMemoryGeneration } from './model-query.ts';

export type RefreshKind = 'maintenance' | 'manual' | 'reconcile' | 'reference-kit-changed';

/** Several changes of the kits in a row cause one generation. */
export const REFRESH_DEBOUNCE_MS = 5 * 60_000;
export const MANUAL_AND_MAINTENANCE_DELAY_MS = 1000;
const defaultReconcileWindowMs = 24 * 3_600_000;
/** How often a generation that the user has not asked for may call the model. A later one does the rest. */
const maxUnaskedCalls = 30;

interface Run {
  kind: RefreshKind;
  forceFull: boolean;
  spec: GenerationSpec;
  signal: AbortSignal;
  isCurrent: () => boolean;
  /** Returns true once for each revision of the text, so that one that cannot be shortened is no lasting expense. */
  mayCondense: (revision: number) => boolean;
}

export interface ServiceDeps {
  /** Returns whether the brand memory may be generated for this identity now, if the user asks for it or if not. */
  isGateOpen: (isRequested: boolean) => boolean;
  specSource: SpecSource;
  generate: (run: Run) => Promise<void>;
  debounceMs?: number;
  reconcileWindowMs?: number;
}

const log = createCategoryLogger('BrandMemory');

/** Decides when the brand memory of one identity is generated. Only one generation runs at a time. */
export class BrandMemoryGenerationService {
  readonly #deps: ServiceDeps;
  readonly #changed = new Emitter((error) =>
    log.warn('Failed to notify a listener', { errorName: errorName(error) }),
  );
  /** Fires when the state has changed. */
  readonly onChanged = this.#changed.on;
  #pending: RefreshKind | null = null;
  #forceFullRequested = false;
  #manualRequestedAt: string | null = null;
  #timer: NodeJS.Timeout | undefined;
  /** When the timer fires, as `performance.now` tells it. */
  #timerDueAt = 0;
  #isLooping = false;
  #lastReconcileAt = -Infinity;
  /** The revision of the text that was shortened last. */
  #lastMaintenance: number | undefined;
  #job: BrandMemoryJob | null = null;
  #abort: AbortController | undefined;
  #disposed = false;

  constructor(deps: ServiceDeps) {
    this.#deps = deps;
  }

  getGenerationState(): BrandMemoryGenerationState {
    return { job: this.#job, manualRequestedAt: this.#manualRequestedAt };
  }

  /** Requests a generation. The user's own request is served at once, the others are collected first. */
  requestRefresh(kind: RefreshKind, { forceFull = false } = {}): void {
    if (this.#isStopped()) return;
    this.#forceFullRequested ||= forceFull;
    if (kind === 'manual') this.#manualRequestedAt ??= new Date().toISOString();
    const previous = this.#pending;
    this.#pending = previous === 'manual' ? previous : kind;
    const wasUpkeep = previous === 'maintenance' || previous === 'reconcile';
    if (wasUpkeep && kind !== 'manual') this.#cancelTimer();
    if (this.#pending === 'manual') {
      this.#schedule(MANUAL_AND_MAINTENANCE_DELAY_MS);
      if (kind === 'manual') this.#changed.emit();
    } else if (!this.#timer && !this.#isLooping) this.#startAutoRefreshWindow();
  }

  /** Has the memory compared with the kits, at most once a day. */
  requestReconcile(): void {
    const isBusy = this.#isLooping || (this.#pending && this.#pending !== 'maintenance');
    if (this.#isStopped() || !this.#deps.isGateOpen(false) || isBusy) return;
    const windowMs = this.#deps.reconcileWindowMs ?? defaultReconcileWindowMs;
    if (Date.now() - this.#lastReconcileAt < windowMs) {
      this.requestMaintenance();
      return;
    }
    this.#pending = 'reconcile';
    this.#schedule(MANUAL_AND_MAINTENANCE_DELAY_MS);
  }

  /** Has a text that has become too long shortened. */
  requestMaintenance(): void {
    if (this.#isStopped() || !this.#deps.isGateOpen(false)) return;
    this.#pending ??= 'maintenance';
    if (this.#pending === 'maintenance' && !this.#isLooping) {
      this.#schedule(MANUAL_AND_MAINTENANCE_DELAY_MS);
    }
  }

  /** Ends the running generation. Later requests are ignored. */
  dispose(): void {
    this.#disposed = true;
    this.#cancelTimer();
    this.#abort?.abort();
  }

  #isStopped(): boolean {
    return this.#disposed || businessAdmission.isTaskExecutionBlocked();
  }

  /** The instructions may name another delay, which counts from now. */
  #startAutoRefreshWindow(): void {
    const { debounceMs, isGateOpen, specSource } = this.#deps;
    const timer = this.#schedule(debounceMs ?? REFRESH_DEBOUNCE_MS);
    if (debounceMs !== undefined || !isGateOpen(false)) return;
    const adjust = ({ autoRefreshWindowMs: windowMs }: GenerationSpec): void => {
      if (this.#timer !== timer || this.#pending === 'manual') return;
      if (!windowMs || windowMs === REFRESH_DEBOUNCE_MS) return;
      const dueAt = this.#timerDueAt - REFRESH_DEBOUNCE_MS + windowMs;
      this.#schedule(Math.max(0, Math.ceil(dueAt - performance.now())));
    };
    // The generation reads the instructions again, and reports the failure.
    specSource.current().then(adjust, () => {});
  }

  #schedule(delayMs: number): NodeJS.Timeout {
    this.#cancelTimer();
    const timer = setTimeout(() => {
      this.#timer = undefined;
      void this.#drain();
    }, delayMs);
    timer.unref();
    this.#timer = timer;
    this.#timerDueAt = performance.now() + delayMs;
    return timer;
  }

  #cancelTimer(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
  }

  /** Runs what is pending, one after another. */
  async #drain(): Promise<void> {
    if (this.#isLooping) return;
    this.#isLooping = true;
    try {
      while (this.#pending && !this.#disposed) await this.#runNext(this.#pending);
    } finally {
      // No request can come between the last look at what is pending and this line.
      this.#isLooping = false;
    }
  }

  async #runNext(kind: RefreshKind): Promise<void> {
    this.#pending = null;
    const forceFull = this.#forceFullRequested;
    this.#forceFullRequested = false;
    try {
      await this.#runOnce(kind, forceFull);
    } catch (error) {
      this.#noteFailure(error, kind);
    }
    if (kind === 'manual' && !this.#isManualPending()) {
      this.#manualRequestedAt = null;
      this.#changed.emit();
    }
  }

  /** A request may have come during the run. */
  #isManualPending(): boolean {
    return this.#pending === 'manual';
  }

  async #runOnce(kind: RefreshKind, forceFull: boolean): Promise<void> {
    const { isGateOpen, specSource, generate } = this.#deps;
    const abort = new AbortController();
    this.#abort = abort;
    const isRequested = kind === 'manual';
    const isCurrent = (): boolean => !this.#isStopped() && isGateOpen(isRequested);
    if (!isCurrent()) throw new BrandMemoryDataError('cancelled');
    shareBrandMemoryGeneration(abort.signal, isRequested ? Infinity : maxUnaskedCalls);
    if (kind === 'reconcile') this.#lastReconcileAt = Date.now();
    const startedAt = this.#manualRequestedAt ?? new Date().toISOString();
    this.#job = { status: 'running', startedAt };
    // Most other runs find nothing to do, and would only make the page flicker.
    if (isRequested) this.#changed.emit();
    const mayCondense = (revision: number): boolean => {
      const isNew = revision !== this.#lastMaintenance;
      this.#lastMaintenance = revision;
      return isNew;
    };
    const spec = await specSource.current();
    await generate({ kind, forceFull, spec, signal: abort.signal, isCurrent, mayCondense });
    this.#job = null;
    this.#changed.emit();
  }

  #noteFailure(error: unknown, kind: RefreshKind): void {
    const isDeferred = isDeferral(error, kind);
    const isDropped =
      isDeferred || this.#abort?.signal.aborted || !this.#deps.isGateOpen(kind === 'manual');
    if (isDeferred) this.#lastMaintenance = undefined;
    // Unless it has cost something, the day's comparison is still to come.
    if (isDeferred && kind === 'reconcile' && !hasErrorCode(error, 'conflict', 'deferred')) {
      this.#lastReconcileAt = -Infinity;
    }
    if (!isDropped) {
      const { text } = diagnosticText(errorMessage(error));
      log.warn('generation.failed', { kind, errorName: errorName(error), reason: text });
    }
    const startedAt = this.#manualRequestedAt ?? this.#job?.startedAt ?? null;
    this.#job = isDropped ? null : { status: 'failed', startedAt, reason: toReason(error) };
    this.#changed.emit();
  }
}

/** Returns whether a later generation does what this one has left. */
function isDeferral(error: unknown, kind: RefreshKind): boolean {
  if (error instanceof LocalIdentityError) return true;
  if (hasErrorCode(error, 'cancelled', 'deferred', 'SELECTIVE_MIGRATION_IN_PROGRESS')) return true;
  // Only the user wants to know why nothing happens.
  return (
    kind !== 'manual' && (error instanceof BrandModelMissing || hasErrorCode(error, 'conflict'))
  );
}

function toReason(error: unknown): BrandMemoryFailure {
  if (error instanceof BrandModelMissing) return 'noModel';
  if (hasErrorCode(error, 'conflict')) return 'conflict';
  if (hasErrorCode(error, 'readFailed', 'saveFailed', 'source-snapshot-save-failed')) {
    return 'storage';
  }
  return errorName(error) === 'TimeoutError' ? 'timeout' : 'failed';
}
