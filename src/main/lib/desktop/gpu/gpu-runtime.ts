import { createHash, randomUUID } from 'node:crypto';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import {
  beginGpuAttempt,
  cancelGpuAttempt,
  disableAfterGpuFailure,
  finishGpuStartup,
  recordGpuIssue,
} from './gpu-attempt.ts';
import { GPU_BLACKLIST_REVISION } from './gpu-blacklist.ts';
import type { WindowsGpuStartup } from './gpu-startup.ts';
import type { GpuRecoveryState } from './gpu-state.ts';
import { PausableTimers } from './pausable-timers.ts';

/** The window has this long to load and to draw its first frame. */
export const GPU_FIRST_FRAME_TIMEOUT_MS = 45_000;
/** A window that has stayed responsive for this long has started successfully. */
export const GPU_STARTUP_STABILITY_MS = 15_000;
export const GPU_UNRESPONSIVE_TIMEOUT_MS = 30_000;
const maxAdapters = 32;
const maxAdapterId = 0xffff;

type TimerName = 'first-frame' | 'stable' | 'unresponsive';
type GpuIssue = 'first-frame-timeout' | 'gpu-oom';
export type GpuRecoveryReason = 'gpu-process-failure' | 'window-unresponsive';
type Adapters = NonNullable<GpuRecoveryState['devices']>['adapters'];

/** What the runtime has to know about the main window. */
export interface ObservedGpuWindow {
  /** Reports each change of the window's state. The returned function ends the observation. */
  observe(listener: (state: GpuWindowState) => void): Dispose;
}

export interface GpuWindowState {
  hasLoaded?: boolean;
  /** Whether the window has drawn a frame. */
  isReady?: boolean;
  isUnresponsive?: boolean;
  /** Whether the window is hidden or minimised, so that it need not draw anything. */
  isPaused?: boolean;
  hasClosed?: boolean;
}

interface Ports {
  startup: Pick<WindowsGpuStartup, 'store' | 'config' | 'context' | 'plan'>;
  now?: () => number;
  log: (message: string, data?: unknown) => void;
  isQuitting: () => boolean;
  /** Restarts the application with software rendering. */
  requestRecovery: (reason: GpuRecoveryReason, requestId: string) => void;
  /** Returns the shell's list of graphics adapters. */
  readGpuInfo: () => Promise<unknown>;
}

/**
 * Learns from one launch whether the graphics adapter can be trusted, and stores the result for the next launch. It
 * watches the start of the main window and the browser's GPU process.
 */
export class WindowsGpuRuntime {
  readonly #ports: Ports;
  readonly #now: () => number;
  readonly #timers: PausableTimers<TimerName>;
  readonly #systemPauses = new Set<string>();
  #attemptId: string | undefined;
  #window: GpuWindowState = {};
  #stopObserving: Dispose | undefined;
  #hasPassed = false;
  #hasEnded = false;
  #isRecoveryRequested = false;
  #isCollectionStarted = false;
  #isDisposed = false;

  constructor(ports: Ports) {
    this.#ports = ports;
    this.#now = ports.now ?? Date.now;
    this.#timers = new PausableTimers({
      now: this.#now,
      isHeld: ports.isQuitting,
      isPaused: (name) =>
        this.#systemPauses.size > 0 || (name !== 'stable' && this.#window.isPaused === true),
    });
    this.#applyPlan();
  }

  /** Starts the only start attempt of this process. Returns null if there was one already. */
  beginMainWindowAttempt(): { attach: (window: ObservedGpuWindow) => void } | null {
    if (this.#attemptId || this.#isDisposed) return null;
    const { context, plan } = this.#ports.startup;
    const id = randomUUID();
    const { mode, reason } = plan;
    const { releaseKey } = context;
    this.#attemptId = id;
    this.#update((state) =>
      beginGpuAttempt(state, { id, releaseKey, mode, reason, startedAt: this.#now() }),
    );
    this.#timers.arm('first-frame', GPU_FIRST_FRAME_TIMEOUT_MS, () => {
      if (!this.#window.hasLoaded || !this.#window.isReady) this.#raise('first-frame-timeout');
    });
    return { attach: (window) => this.#attach(window) };
  }

  /** Starts the stability check if the window has loaded, has drawn a frame and responds. */
  observeStability(): void {
    if (!this.#isStable() || this.#timers.has('stable')) return;
    this.#timers.arm('stable', GPU_STARTUP_STABILITY_MS, () => {
      if (this.#isStable()) this.#pass();
    });
  }

  /** Stops the clocks for as long as the whole system stands still, for example while it sleeps. */
  setSystemPause(reason: string, isPaused: boolean): void {
    if (isPaused) this.#systemPauses.add(reason);
    else this.#systemPauses.delete(reason);
    this.#timers.sync();
  }

  /** Handles the end of one of the browser's processes. */
  onChildProcessGone(details: { type: string; reason: string }): void {
    if (this.#isDisposed || this.#ports.isQuitting()) return;
    const { mode, reason: planReason } = this.#ports.startup.plan;
    const type = details.type.toLowerCase();
    const { reason } = details;
    if (type !== 'gpu') return;
    const hasFailed = isConfirmedGpuFailure(type, reason);
    if (reason === 'clean-exit' || reason === 'killed') this.#cancelObservation();
    else if (planReason === 'trial' && (hasFailed || reason === 'oom')) this.#cancelObservation();
    else if (hasFailed && mode === 'gpu') this.recover('gpu-process-failure');
    else if (reason === 'oom') this.#raise('gpu-oom');
  }

  /** Asks for a restart with software rendering, at most once. */
  recover(reason: GpuRecoveryReason): void {
    const { startup, isQuitting, log, requestRecovery } = this.#ports;
    const isUseless = this.#isRecoveryRequested || startup.plan.mode === 'software';
    if (isUseless || this.#isDisposed || isQuitting()) return;
    const id = randomUUID();
    const isStored = this.#update((state) => ({
      ...(reason === 'gpu-process-failure'
        ? disableAfterGpuFailure(state, this.#now())
        : cancelGpuAttempt(state, this.#attemptId ?? '')),
      recoveryRequest: { id, reason, submitted: false },
    }));
    if (!isStored) return;
    this.#isRecoveryRequested = true;
    this.#end();
    log('GPU software recovery requested', { reason, requestId: id });
    requestRecovery(reason, id);
  }

  /** Stores the list of graphics adapters for the next launch. Only the first call does anything. */
  async collectDevicesOnce(): Promise<void> {
    const { startup, log, isQuitting, readGpuInfo } = this.#ports;
    const isOver = (): boolean => this.#isDisposed || isQuitting();
    if (this.#isCollectionStarted || this.#isRecoveryRequested || isOver()) return;
    this.#isCollectionStarted = true;
    try {
      const adapters = parseShellGpuAdapters(await readGpuInfo());
      if (adapters.length === 0) {
        log('GPU device collection unavailable', { reason: 'no-valid-adapters' });
        return;
      }
      if (isOver()) return;
      const source = 'browser';
      const devices = { adapters, capturedAt: this.#now(), source } as const;
      const persisted = await startup.store.updateDevices(devices, () => !isOver());
      if (isOver()) return;
      const { blacklistSource } = startup.config;
      const data = { source, collection: 'basic', adapters, persisted, blacklistSource };
      log('GPU device snapshot updated', data);
    } catch (error) {
      log('GPU device collection unavailable', { error: errorMessage(error) });
    }
  }

  /** Ends the observation. A start that is still being observed does not count as a failure. */
  dispose(): void {
    if (this.#isDisposed) return;
    this.#cancelObservation();
    this.#timers.clear();
    this.#isDisposed = true;
  }

  #applyPlan(): void {
    const { startup, log } = this.#ports;
    const { store, config, context, plan } = startup;
    const { lastRecoveryResetToken } = store.readStateSync();
    void store.ensureTemplate();
    const persisted = this.#update(() => ({
      ...structuredClone(plan.state),
      ...(plan.reason === 'trial' && { trial: 'running' as const }),
    }));
    const { enabled, blacklistSource, blacklist, recoveryResetToken } = config;
    const isNewToken = !!recoveryResetToken && recoveryResetToken !== lastRecoveryResetToken;
    log('GPU startup policy applied', {
      configPath: store.configPath,
      statePath: store.statePath,
      mode: plan.mode,
      reason: plan.reason,
      enabled,
      blacklistSource,
      blacklist,
      releaseKey: context.releaseKey,
      reliableVersion: context.reliableVersion,
      persisted,
      blacklistRevision: blacklistSource === 'bundled' ? GPU_BLACKLIST_REVISION : 'local-config',
      blacklistDigest: createHash('sha256').update(JSON.stringify(blacklist)).digest('hex'),
      recoveryResetApplied: persisted && enabled && isNewToken,
    });
  }

  #attach(window: ObservedGpuWindow): void {
    if (!this.#isActive() || this.#stopObserving) return;
    this.#stopObserving = window.observe((change) => this.#onWindowChanged(change));
  }

  #onWindowChanged(change: GpuWindowState): void {
    const wasUnresponsive = this.#window.isUnresponsive === true;
    Object.assign(this.#window, change);
    if (!this.#isActive()) return;
    if (this.#window.hasClosed) {
      this.#cancelObservation();
      return;
    }
    const isUnresponsive = this.#window.isUnresponsive === true;
    if (isUnresponsive && !wasUnresponsive) {
      const recover = (): void => this.recover('window-unresponsive');
      this.#timers.arm('unresponsive', GPU_UNRESPONSIVE_TIMEOUT_MS, recover);
    } else if (!isUnresponsive) this.#timers.cancel('unresponsive');
    this.#timers.sync();
    this.observeStability();
  }

  #isActive(): boolean {
    return !!this.#attemptId && !this.#hasPassed && !this.#hasEnded && !this.#isDisposed;
  }

  #isStable(): boolean {
    const { hasLoaded, isReady, isUnresponsive } = this.#window;
    return this.#isActive() && hasLoaded === true && isReady === true && !isUnresponsive;
  }

  #pass(): void {
    const { startup, log } = this.#ports;
    const attemptId = this.#attemptId!;
    this.#hasPassed = true;
    this.#update((state) => finishGpuStartup(state, attemptId, this.#now()));
    this.#timers.clear();
    this.#stopObserving?.();
    log('GPU graphics startup passed', { attemptId, mode: startup.plan.mode });
  }

  /** Keeps the attempt's record open: if the launch fails for good, the next one counts it. */
  #raise(issue: GpuIssue): void {
    const attemptId = this.#attemptId;
    this.#ports.log('GPU graphics issue', { issue, attemptId });
    if (attemptId) this.#update((state) => recordGpuIssue(state, attemptId, issue));
  }

  #cancelObservation(): void {
    if (!this.#isActive()) return;
    const attemptId = this.#attemptId!;
    this.#end();
    this.#update((state) => cancelGpuAttempt(state, attemptId));
  }

  #end(): void {
    this.#hasEnded = true;
    this.#timers.clear();
    this.#stopObserving?.();
  }

  /** Returns false if the state could not be stored. */
  #update(change: (state: GpuRecoveryState) => GpuRecoveryState): boolean {
    try {
      this.#ports.startup.store.updateStateSync(change);
      return true;
    } catch (error) {
      this.#ports.log('Failed to store the GPU state', { error: errorMessage(error) });
      return false;
    }
  }
}

/** Returns whether a browser process ended because the adapter or its driver failed. */
export function isConfirmedGpuFailure(type: string, reason: string): boolean {
  return type === 'gpu' && ['crashed', 'abnormal-exit', 'launch-failed'].includes(reason);
}

/** Keeps the valid adapters of the shell's list. */
export function parseShellGpuAdapters(info: unknown): Adapters {
  return (Array.isArray(info) ? (info as unknown[]) : [])
    .filter(isRecord)
    .flatMap(({ vendorId, deviceId, active, driverVersion }) => {
      if (!isAdapterId(vendorId) || !isAdapterId(deviceId)) return [];
      return {
        vendorId,
        deviceId,
        ...(typeof active === 'boolean' && { active }),
        ...(typeof driverVersion === 'string' && { driverVersion }),
      };
    })
    .slice(0, maxAdapters);
}

function isAdapterId(value: unknown): value is number {
  return Number.isInteger(value) && (value as number) > 0 && (value as number) <= maxAdapterId;
}
