import { expect, test } from 'vitest';
import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalInferencePhase } from '#shared/local-inference/setup-state.ts';
import { silentLogger } from '#shared/logger.ts';
import type { ArtifactManifest, DeviceSnapshot, InstalledArtifacts } from '../artifacts/types.ts';
import type { LocalInferenceEvent, LocalInferenceWorkflowState } from '../workflow/types.ts';
import { artifactTaskStatus, overallProgress, serviceTaskStatus } from './setup-progress.ts';
import { LocalInferenceStandaloneUiService, type SetupWorkflow } from './setup-service.ts';

const device: DeviceSnapshot = {
  os: { platform: 'win32', architecture: 'x64' },
  cpu: {},
  gpus: [],
  memory: {},
};
const megabyte = 1_000_000;
const file = { id: 'a', fileName: 'a', sourceUrl: 'file:///a', sha256: '0'.repeat(64) };
const manifest: ArtifactManifest = {
  id: 'manifest',
  version: '1',
  platform: 'win32',
  architecture: 'x64',
  runtime: {
    ...file,
    sizeBytes: 100 * megabyte,
    archive: 'zip',
    executableRelativePath: 'llama-server.exe',
    requiredFiles: [],
  },
  model: { ...file, id: 'b', fileName: 'b', sizeBytes: 300 * megabyte },
};
const artifacts: InstalledArtifacts = {
  manifest,
  rootDir: '',
  runtimeRoot: '',
  runtimePath: '',
  modelPath: '',
  runtimeArchivePath: null,
};
const eligibility = {
  eligible: true,
  reason: 'matched',
  policyVersion: '1',
  failedChecks: [],
} as const;

const stateIn = (
  phase: LocalInferencePhase,
  changes: Partial<LocalInferenceWorkflowState> = {},
): LocalInferenceWorkflowState => ({ phase, selected: true, updatedAt: 0, ...changes });
const failedIn = (
  phase: LocalInferencePhase,
  changes?: Partial<LocalInferenceWorkflowState>,
): LocalInferenceWorkflowState =>
  stateIn('failed', { error: { code: 'X', phase, message: '' }, ...changes });

/** A workflow that records what it is asked to do. */
function createSetup({ restores = true, freeDisk = true } = {}) {
  const calls: string[] = [];
  const events = new Emitter<LocalInferenceEvent>();
  const setup = {
    calls,
    state: stateIn('idle'),
    freeDisk,
    restoring: async (): Promise<void> => {},
    change(state: LocalInferenceWorkflowState) {
      setup.state = state;
      events.emit({ type: 'state_changed', at: 0, state });
      return state;
    },
  };
  const doing = (name: string, getState: () => LocalInferenceWorkflowState) => async () => {
    calls.push(name);
    return setup.change(getState());
  };
  const workflow: SetupWorkflow = {
    getState: () => setup.state,
    onEvent: events.on,
    inspectDevice: doing('inspect', () =>
      stateIn('awaiting_confirmation', { device, eligibility }),
    ),
    checkEnvironment: doing('check', () => {
      const status = setup.freeDisk ? 'passed' : 'failed';
      const checks = [{ id: 'disk', required: true, status, code: 'DISK' }] as const;
      return { ...setup.state, preflight: { checkedAt: 0, passed: setup.freeDisk, checks } };
    }),
    prepare: doing('prepare', () => ({ ...setup.state, phase: 'ready', artifacts })),
    start: doing('start', () => ({ ...setup.state, phase: 'ready' })),
    stop: doing('stop', () => ({ ...setup.state, phase: 'stopped' })),
    cancel: doing('cancel', () => ({ ...setup.state, phase: 'cancelled' })),
    dispose: async () => void calls.push('dispose'),
    ...(restores && {
      async restoreInstalledAndStart(check) {
        setup.change(stateIn('starting_runtime', { artifacts }));
        await setup.restoring();
        check();
        return setup.change(stateIn('ready', { artifacts }));
      },
    }),
  };
  const service = new LocalInferenceStandaloneUiService({
    deviceProbe: { inspect: async () => device },
    async createWorkflow() {
      calls.push('create');
      return workflow;
    },
    getModelName: () => 'Model',
    log: silentLogger,
  });
  return { service, setup };
}

test('the device is inspected once, and again only after a failed check', async () => {
  const { service, setup } = createSetup({ freeDisk: false });
  const [first, second] = await Promise.all([service.inspect(), service.inspect()]);
  expect(first).toBe(second);
  expect(first).toMatchObject({ ok: true, data: { checks: [{ status: 'failed' }] } });
  expect(service.getState()?.steps.environment).toEqual({ status: 'failed', detail: 'DISK' });
  expect(setup.calls).toEqual(['create', 'inspect', 'check']);

  setup.freeDisk = true;
  setup.change({ ...setup.state, phase: 'preparing_artifacts' });
  await service.inspect();
  expect(setup.calls).toHaveLength(3);
  setup.change({ ...setup.state, phase: 'cancelled' });
  await service.inspect();
  await service.inspect();
  expect(setup.calls.slice(3)).toEqual(['inspect', 'check']);
});

test('a failed server is started again, and everything else is prepared', async () => {
  const { service, setup } = createSetup();
  expect(await service.runWorkflow()).toMatchObject({ data: { phase: 'ready', progress: 100 } });
  const retryAfter = async (state: LocalInferenceWorkflowState) => {
    setup.change(state);
    await service.runWorkflow();
    return setup.calls.at(-1);
  };
  expect(await retryAfter(failedIn('checking_health', { artifacts }))).toBe('start');
  expect(await retryAfter(failedIn('checking_health'))).toBe('prepare');
  expect(await retryAfter(failedIn('preparing_artifacts', { artifacts }))).toBe('prepare');
  setup.calls.push('nothing');
  expect(await retryAfter(stateIn('ineligible'))).toBe('nothing');
  expect(await retryAfter(stateIn('ready', { artifacts }))).toBe('nothing');
});

test('a start for a caller ends with the caller or the service', async () => {
  const { service, setup } = createSetup();
  const check = (): void => {};
  expect(await service.restoreInstalledRuntime(check)).toMatchObject({ data: { phase: 'ready' } });
  const leave = (): void => {
    throw new Error('Signed out');
  };
  await expect(service.restoreInstalledRuntime(leave)).rejects.toThrow('Signed out');

  let proceed = (): void => {};
  const held = new Promise<void>((resolve) => (proceed = resolve));
  setup.restoring = () => held;
  const restoring = service.restoreInstalledRuntime(check).catch(errorMessage);
  await expect.poll(() => setup.state.phase).toBe('starting_runtime');
  const disposing = service.disposeOwner();
  proceed();
  expect(await restoring).toBe('LOCAL_RUNTIME_UNAVAILABLE');
  await disposing;
  expect(setup.calls.slice(-2)).toEqual(['cancel', 'dispose']);
  const gone = { ok: false, code: 'standalone_unavailable' };
  expect([await service.inspect(), await service.runWorkflow()]).toEqual([gone, gone]);
  expect(await service.checkForUpdates()).toBeNull();

  const old = createSetup({ restores: false });
  await expect(old.service.restoreInstalledRuntime(check)).rejects.toThrow(
    'LOCAL_RUNTIME_RESTORE_UNSUPPORTED',
  );
});

test('the progress of the downloads covers 5 to 80 percent, and never falls', () => {
  const progress = { artifactId: 'b', stage: 'downloading', totalBytes: 1, percent: 0 } as const;
  const downloading = (kind: 'runtime' | 'model', receivedBytes: number, previous = 0) =>
    overallProgress(
      stateIn('preparing_artifacts', { manifest, progress: { ...progress, kind, receivedBytes } }),
      previous,
    );
  expect(downloading('model', 50 * megabyte)).toBe(33);
  expect(downloading('model', 50 * megabyte, 40)).toBe(40);
  expect(downloading('runtime', 900 * megabyte)).toBe(24);
  expect(downloading('model', 900 * megabyte)).toBe(80);
  expect(overallProgress(stateIn('paused'), 0)).toBe(5);
  expect(overallProgress(stateIn('stopped'), 94)).toBe(94);
});

test.each([
  [stateIn('paused', { artifacts }), 'paused', 'pending'],
  [stateIn('restoring_artifacts', { artifacts }), 'running', 'pending'],
  [failedIn('installing_runtime'), 'failed', 'pending'],
  [stateIn('checking_health', { artifacts }), 'passed', 'running'],
  [failedIn('starting_runtime', { artifacts }), 'passed', 'failed'],
  [failedIn('checking_health', { artifacts }), 'passed', 'failed'],
  [
    failedIn('checking_health', {
      artifacts,
      health: { service: { status: 'passed', checkedAt: 0 } },
    }),
    'passed',
    'passed',
  ],
  [stateIn('idle'), 'pending', 'pending'],
])('the steps of state %#', (state, artifactStatus, serviceStatus) => {
  expect([artifactTaskStatus(state), serviceTaskStatus(state)]).toEqual([
    artifactStatus,
    serviceStatus,
  ]);
});
