import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { WindowsGpuConfigService } from './gpu-config-service.ts';
import { planGpuStartup } from './gpu-plan.ts';
import {
  GPU_FIRST_FRAME_TIMEOUT_MS,
  GPU_STARTUP_STABILITY_MS,
  GPU_UNRESPONSIVE_TIMEOUT_MS,
  type GpuWindowState,
  parseShellGpuAdapters,
  WindowsGpuRuntime,
} from './gpu-runtime.ts';
import { emptyGpuState, type GpuRecoveryState } from './gpu-state.ts';
import { observeGpuWindow } from './observed-window.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const devices = {
  capturedAt: 1,
  source: 'browser' as const,
  adapters: [{ vendorId: 1, deviceId: 2 }],
};

/** Starts the application as one launch on Windows does. */
function launch(changes: Partial<GpuRecoveryState> = {}) {
  const directory = temporaryDirectory();
  const store = new WindowsGpuConfigService({ directory, blacklist: [], log: silentLogger });
  const context = { releaseKey: 'r1', reliableVersion: true };
  store.updateStateSync(() => ({ ...emptyGpuState(), releaseKey: 'r1', devices, ...changes }));
  const config = store.readLocalConfigSync();
  const plan = planGpuStartup(store.readStateSync(), config, context);
  const requestRecovery = vi.fn<(reason: string) => void>();
  const application = { isQuitting: false };
  const info = vi.fn<() => Promise<unknown>>();
  const runtime = new WindowsGpuRuntime({
    startup: { store, config, context, plan },
    log() {},
    isQuitting: () => application.isQuitting,
    requestRecovery,
    readGpuInfo: info,
  });
  let report = (_state: GpuWindowState): void => {};
  runtime.beginMainWindowAttempt()!.attach({
    observe(listener) {
      report = listener;
      return () => (report = () => {});
    },
  });
  return {
    runtime,
    store,
    plan,
    requestRecovery,
    application,
    info,
    state: () => store.readStateSync(),
    report: (state: GpuWindowState) => report(state),
    /** What the next launch decides after this one ended without notice. */
    next: () => planGpuStartup(store.readStateSync(), config, context),
  };
}

it('passes a start after the window has drawn and stayed responsive', () => {
  const { runtime, report, state, next } = launch({ consecutiveFailures: 1 });
  expect(runtime.beginMainWindowAttempt()).toBe(null);
  report({ hasLoaded: true });
  vi.advanceTimersByTime(GPU_STARTUP_STABILITY_MS);
  expect(state().attempt).toMatchObject({ phase: 'starting', mode: 'gpu', reason: 'default' });
  report({ isReady: true });
  vi.advanceTimersByTime(GPU_STARTUP_STABILITY_MS - 1);
  runtime.setSystemPause('sleep', true);
  vi.advanceTimersByTime(60_000);
  expect(state().attempt?.phase).toBe('starting');
  runtime.setSystemPause('sleep', false);
  vi.advanceTimersByTime(1);
  expect(state()).toMatchObject({ attempt: { phase: 'passed' }, consecutiveFailures: 0 });
  expect(next().state.consecutiveFailures).toBe(0);
});

it('counts a start that never drew anything, but not one behind a minimised window', () => {
  const { report, state, next } = launch();
  report({ isPaused: true });
  vi.advanceTimersByTime(GPU_FIRST_FRAME_TIMEOUT_MS);
  expect(state().attempt?.issue).toBeUndefined();
  report({ isPaused: false });
  vi.advanceTimersByTime(GPU_FIRST_FRAME_TIMEOUT_MS);
  expect(state().attempt).toMatchObject({ phase: 'starting', issue: 'first-frame-timeout' });
  expect(next().state.consecutiveFailures).toBe(1);
});

it('asks once for software rendering after the GPU process has failed', () => {
  const { runtime, requestRecovery, state, next } = launch();
  const { attempt } = state();
  for (const type of ['Utility', 'GPU', 'GPU']) {
    runtime.onChildProcessGone({ type, reason: 'crashed' });
  }
  expect(requestRecovery.mock.calls).toEqual([['gpu-process-failure', expect.any(String)]]);
  expect(state()).toMatchObject({
    attempt: { id: attempt!.id, phase: 'cancelled' },
    recoveryRequest: { reason: 'gpu-process-failure', submitted: false },
  });
  expect(next()).toMatchObject({ mode: 'software', reason: 'gpu-failure' });
});

it.each([
  ['the process was killed', {}, 'killed', { consecutiveFailures: 0 }],
  [
    'software is being tried',
    { trial: 'pending', consecutiveFailures: 2 },
    'crashed',
    { trial: 'inconclusive' },
  ],
  ['there is no adapter', { devices: undefined }, 'crashed', { consecutiveFailures: 0 }],
] as const)('does not restart when %s', (_what, before, reason, after) => {
  const { runtime, requestRecovery, next } = launch(before as Partial<GpuRecoveryState>);
  runtime.onChildProcessGone({ type: 'GPU', reason });
  expect(requestRecovery).not.toHaveBeenCalled();
  expect(next().state).toMatchObject(after);
});

it('keeps software rendering after a successful trial', () => {
  const { report, next, plan } = launch({ trial: 'pending', consecutiveFailures: 2 });
  expect(plan.reason).toBe('trial');
  report({ hasLoaded: true, isReady: true });
  vi.advanceTimersByTime(GPU_STARTUP_STABILITY_MS);
  expect(next()).toMatchObject({ mode: 'software', reason: 'trial-success' });
});

it('records nothing while the application quits, and no failure after a normal quit', () => {
  const { runtime, application, state, next } = launch();
  application.isQuitting = true;
  vi.advanceTimersByTime(GPU_FIRST_FRAME_TIMEOUT_MS + 5000);
  expect(state().attempt?.issue).toBeUndefined();
  runtime.dispose();
  expect(vi.getTimerCount()).toBe(0);
  expect(next().state.consecutiveFailures).toBe(0);
});

it('stores the adapters once, for the next launch', async () => {
  const { runtime, info, next } = launch({ devices: undefined });
  expect(next().reason).toBe('devices-unknown');
  info.mockResolvedValue([
    { vendorId: 0, deviceId: 1 },
    { vendorId: 0x8086, deviceId: 0x8a53, driverVersion: '1.2', vendorString: 'x' },
  ]);
  await Promise.all([runtime.collectDevicesOnce(), runtime.collectDevicesOnce()]);
  expect(info).toHaveBeenCalledOnce();
  expect(next().reason).toBe('default');
  const many = Array.from({ length: 40 }, (_, index) => ({ vendorId: 1, deviceId: index + 1 }));
  expect(parseShellGpuAdapters(many)).toHaveLength(32);
});

it('restarts with software when a crashed page does not come back', async () => {
  const { report, requestRecovery, state } = launch();
  const events = { loaded: new Emitter(), crashed: new Emitter(), closed: new Emitter() };
  const stop = observeGpuWindow({
    isVisible: true,
    onBoundsChanged: new Emitter().on,
    onFocusChanged: new Emitter<boolean>().on,
    onClosed: events.closed.on,
    page: {
      isLoading: true,
      evaluate: async () => true,
      onLoaded: events.loaded.on,
      onCrashed: events.crashed.on,
    },
  }).observe(report);
  events.crashed.emit();
  vi.advanceTimersByTime(GPU_UNRESPONSIVE_TIMEOUT_MS - 1);
  events.loaded.emit();
  await vi.advanceTimersByTimeAsync(2);
  expect(requestRecovery).not.toHaveBeenCalled();
  events.crashed.emit();
  vi.advanceTimersByTime(GPU_UNRESPONSIVE_TIMEOUT_MS);
  expect(requestRecovery.mock.calls).toEqual([['window-unresponsive', expect.any(String)]]);
  expect(state()).toMatchObject({ attempt: { phase: 'cancelled' } });
  stop();
});
