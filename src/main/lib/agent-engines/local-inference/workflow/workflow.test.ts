import { existsSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { Emitter } from '#shared/async/emitter.ts';
import { OneShot } from '#shared/async/one-shot.ts';
import { CodedError } from '#shared/errors.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import type { DeviceSnapshot } from '../artifacts/types.ts';
import type { RuntimeStatus } from '../server/types.ts';
import { installRuntime } from '../test/runtime-files.ts';
import type { HealthCheck } from './server-health.ts';
import { LocalInferenceStateFile } from './state-file.ts';
import type { WorkflowArtifacts, WorkflowRuntime } from './types.ts';
import { LocalInferenceWorkflow } from './workflow.ts';

const device: DeviceSnapshot = {
  os: { platform: 'win32', architecture: 'x64' },
  cpu: {},
  gpus: [],
  memory: {},
};
const exited: RuntimeStatus = { phase: 'failed', error: 'gone', errorCode: 'LOCAL_RUNTIME_EXITED' };
const outOfMemory: RuntimeStatus = { ...exited, errorCode: 'LOCAL_RUNTIME_MEMORY_INSUFFICIENT' };

function createWorkflow({ isInstalled = false, architecture = 'x64' } = {}) {
  const directory = temporaryDirectory();
  const stateFile = path.join(directory, 'data', 'workflow.json');
  const installed = installRuntime(directory);
  const { manifest } = installed;
  const statuses = new Emitter<RuntimeStatus>();
  const inspect = vi.fn<() => Promise<DeviceSnapshot>>(async () => device);
  const artifacts = {
    restore: vi.fn<WorkflowArtifacts['restore']>(async () => (isInstalled ? installed : undefined)),
    prepare: vi.fn<WorkflowArtifacts['prepare']>(async ({ onInstalling }) => {
      onInstalling();
      isInstalled = true;
      return installed;
    }),
    pause() {},
    resume() {},
    async cancel() {},
    remove: vi.fn<WorkflowArtifacts['remove']>(async () => {}),
    onProgress: () => () => {},
  };
  const endpoint = { url: 'http://127.0.0.1:1', apiKey: 'k', generation: '1' };
  const runtime = {
    start: vi.fn<WorkflowRuntime['start']>(async () => endpoint),
    stop: vi.fn<WorkflowRuntime['stop']>(async () => {}),
    onStatus: statuses.on,
  };
  const checkHealth = vi.fn<HealthCheck>(async () => ({
    service: { status: 'passed', checkedAt: 1 },
  }));
  const acceptUpdate = vi.fn<() => Promise<void>>(async () => {});
  const open = () => {
    const workflow = new LocalInferenceWorkflow({
      stateStore: new LocalInferenceStateFile(stateFile),
      deviceProbe: { inspect },
      prerequisites: { inspect: async () => ({ checkedAt: 1, passed: true, checks: [] }) },
      artifacts,
      runtime,
      checkHealth,
      findUpdate: async () => ({ ...manifest, version: '2' }),
      acceptUpdate,
      artifactManifest: manifest,
      installDirectory: directory,
      eligibilityPolicy: {
        enabled: true,
        version: '1',
        profiles: [{ id: 'windows', platform: 'win32', architecture }],
      },
      requirements: {
        installDirectory: directory,
        minimumFreeDiskBytes: 1,
        minimumTotalMemoryBytes: 1,
        networkProbeUrl: '',
        networkProbeTimeoutMs: 1,
      },
    });
    onTestFinished(() => workflow.dispose());
    const phases: string[] = [];
    workflow.onEvent((event) => {
      if (event.type !== 'state_changed' || phases.at(-1) === event.state.phase) return;
      phases.push(event.state.phase);
    });
    return { workflow, phases };
  };
  const parts = {
    inspect,
    acceptUpdate,
    artifacts,
    runtime,
    checkHealth,
    statuses,
    stateFile,
    endpoint,
  };
  const saved = () => eventually(() => existsSync(stateFile)).toBe(true);
  return { ...open(), open, saved, ...parts };
}

test('leads from the inspection to a running server, and finds it installed after a restart', async () => {
  const { workflow, phases, open, saved, inspect, runtime, endpoint } = createWorkflow();
  await expect(workflow.initialize()).resolves.toMatchObject({ phase: 'idle', selected: false });
  expect(await workflow.stop()).toMatchObject({ phase: 'idle' });
  expect(inspect).not.toHaveBeenCalled();
  expect(phases).toEqual([]);

  await workflow.inspectDevice();
  await workflow.checkEnvironment();
  const ready = await workflow.prepare();
  expect(ready).toMatchObject({ phase: 'ready', endpoint, artifactDisposition: 'prepared' });
  expect(phases).toEqual([
    'inspecting_device',
    'awaiting_confirmation',
    'checking_environment',
    'awaiting_confirmation',
    'restoring_artifacts',
    'preparing_artifacts',
    'installing_runtime',
    'starting_runtime',
    'checking_health',
    'ready',
  ]);
  expect(await workflow.stop()).toMatchObject({ phase: 'stopped', endpoint: undefined });

  runtime.start.mockClear();
  await saved();
  const next = open();
  const restored = { phase: 'stopped', selected: true, artifactDisposition: 'restored' };
  expect(await next.workflow.initialize()).toMatchObject(restored);
  expect(runtime.start).not.toHaveBeenCalled();
  expect(await next.workflow.start()).toMatchObject({ phase: 'ready' });
});

test('does not look at the files of a device that is no longer eligible', async () => {
  const { workflow, open, saved, artifacts } = createWorkflow({
    isInstalled: true,
    architecture: 'arm64',
  });
  await workflow.prepare();
  artifacts.restore.mockClear();
  await saved();
  const state = await open().workflow.initialize();
  expect(state).toMatchObject({ phase: 'ineligible', selected: true });
  expect(state.eligibility).toMatchObject({
    reason: 'not_allowlisted',
    failedChecks: [{ requirement: 'architecture', expected: 'arm64', actual: 'x64' }],
  });
  expect(artifacts.restore).not.toHaveBeenCalled();
});

test('treats a damaged state file as none', async () => {
  const { workflow, open, saved, stateFile, inspect } = createWorkflow();
  await workflow.prepare();
  await saved();
  writeFileSync(stateFile, '{"selected":');
  expect(await open().workflow.initialize()).toMatchObject({ phase: 'idle', selected: false });
  expect(inspect).not.toHaveBeenCalled();
});

test('names the step and the reason of a failure', async () => {
  const { workflow, inspect, artifacts, runtime, checkHealth } = createWorkflow();
  inspect.mockRejectedValueOnce(new Error('no answer'));
  await expect(workflow.inspectDevice()).rejects.toThrow('no answer');
  const failure = () => workflow.getState().error;
  expect(failure()).toMatchObject({ code: 'DEVICE_PROBE_FAILED', phase: 'inspecting_device' });

  artifacts.prepare.mockRejectedValueOnce(Object.assign(new Error('full'), { code: 'ENOSPC' }));
  await expect(workflow.prepare()).rejects.toThrow('full');
  expect(failure()).toMatchObject({ code: 'DISK_FULL', phase: 'preparing_artifacts' });

  runtime.start.mockRejectedValueOnce(new CodedError('WINDOWS_VULKAN_UNAVAILABLE'));
  await expect(workflow.prepare()).rejects.toThrow('WINDOWS_VULKAN_UNAVAILABLE');
  expect(failure()).toMatchObject({
    code: 'WINDOWS_VULKAN_UNAVAILABLE',
    phase: 'starting_runtime',
  });

  runtime.stop.mockClear();
  checkHealth.mockRejectedValueOnce(new Error('Health check timed out after 5 ms'));
  await expect(workflow.start()).rejects.toThrow('timed out');
  expect(failure()).toMatchObject({ code: 'LOCAL_RUNTIME_START_FAILED', phase: 'checking_health' });
  expect(workflow.getState().endpoint).toBeUndefined();
  expect(runtime.stop).toHaveBeenCalledOnce();

  runtime.stop.mockRejectedValueOnce(new Error('stays'));
  await workflow.start();
  await expect(workflow.stop()).rejects.toThrow('stays');
  expect(failure()).toMatchObject({ code: 'LOCAL_RUNTIME_STOP_FAILED', phase: 'stopping' });
});

test('reports a server that ends, and sharpens the reason when it becomes known', async () => {
  const { workflow, statuses } = createWorkflow();
  await workflow.prepare();
  statuses.emit({ ...exited, diagnosticsPending: true });
  const { phase, endpoint, error } = workflow.getState();
  expect({ phase, endpoint }).toEqual({ phase: 'failed', endpoint: undefined });
  expect(error).toEqual({ code: 'LOCAL_RUNTIME_EXITED', phase: 'ready', message: 'gone' });
  statuses.emit(outOfMemory);
  const { error: sharpened } = workflow.getState();
  expect(sharpened).toMatchObject({ code: 'LOCAL_RUNTIME_MEMORY_INSUFFICIENT', phase: 'ready' });

  await workflow.start();
  await workflow.stop();
  statuses.emit(exited);
  expect(workflow.getState()).toMatchObject({ phase: 'stopped', error: undefined });
});

test('waits for the last output of a server that ends during its start', async () => {
  const { workflow, statuses, checkHealth } = createWorkflow();
  checkHealth.mockImplementationOnce(async () => {
    statuses.emit({ ...exited, diagnosticsPending: true });
    expect(workflow.getState().phase).toBe('checking_health');
    queueMicrotask(() => statuses.emit(outOfMemory));
    throw new Error('refused');
  });
  await expect(workflow.prepare()).rejects.toThrow('gone');
  const { error } = workflow.getState();
  expect(error).toMatchObject({
    code: 'LOCAL_RUNTIME_MEMORY_INSUFFICIENT',
    phase: 'checking_health',
  });
});

test('ends a cancelled or stopped operation silently, and starts the next one after it', async () => {
  const { workflow, artifacts, runtime } = createWorkflow();
  const released = new OneShot();
  artifacts.prepare.mockImplementationOnce(async ({ signal }) => {
    await new Promise((resolve) => signal.addEventListener('abort', resolve));
    await released.promise;
    throw signal.reason;
  });
  const preparing = workflow.prepare();
  await eventually(() => workflow.getState().phase).toBe('preparing_artifacts');
  await expect(workflow.start()).rejects.toThrow('not installed');
  await expect(workflow.prepare()).rejects.toThrow('already running');
  expect(workflow.pause().phase).toBe('paused');
  expect(workflow.resume().phase).toBe('preparing_artifacts');
  expect(await workflow.cancel()).toMatchObject({ phase: 'cancelled', error: undefined });

  const again = workflow.prepare();
  await Promise.resolve();
  expect(artifacts.prepare).toHaveBeenCalledOnce();
  released.resolve();
  expect(await preparing).toMatchObject({ phase: expect.not.stringContaining('failed') });
  expect(await again).toMatchObject({ phase: 'ready' });

  await workflow.stop();
  runtime.start.mockImplementationOnce(() => new Promise(() => {}));
  const starting = workflow.start();
  await eventually(() => workflow.getState().phase).toBe('starting_runtime');
  await workflow.stop();
  await starting;
  expect(workflow.getState()).toMatchObject({ phase: 'stopped', error: undefined });
});

test('stops the server again when the caller that wanted it has gone', async () => {
  const { workflow, runtime, artifacts } = createWorkflow({ isInstalled: true });
  const check = () => {
    if (runtime.start.mock.calls.length > 0) throw new CodedError('LOCAL_RUNTIME_UNAVAILABLE');
  };
  const restoring = workflow.restoreInstalledAndStart(check);
  await expect(restoring).rejects.toThrow('LOCAL_RUNTIME_UNAVAILABLE');
  expect(workflow.getState()).toMatchObject({ phase: 'stopped', endpoint: undefined });
  expect(runtime.stop).toHaveBeenCalledOnce();

  expect(await workflow.restoreInstalledAndStart(() => {})).toMatchObject({ phase: 'ready' });
  await workflow.stop();
  artifacts.restore.mockResolvedValueOnce(undefined);
  const missing = await workflow.restoreInstalledAndStart(() => {});
  expect(missing).toMatchObject({ phase: 'awaiting_confirmation', artifacts: undefined });
  expect(artifacts.prepare).not.toHaveBeenCalled();
});

test('forgets the choice only when the files are gone', async () => {
  const { workflow, artifacts, saved, stateFile } = createWorkflow();
  await workflow.prepare();
  await saved();
  artifacts.remove.mockRejectedValueOnce(new Error('in use'));
  await expect(workflow.uninstall()).rejects.toThrow('in use');
  expect(workflow.getState()).toMatchObject({
    phase: 'stopped',
    selected: true,
    endpoint: undefined,
  });
  expect(existsSync(stateFile)).toBe(true);

  const state = await workflow.uninstall();
  expect(state).toEqual({ phase: 'idle', selected: false, updatedAt: expect.any(Number) });
  expect(existsSync(stateFile)).toBe(false);
});

test('keeps the installed runtime when a newer one cannot be installed', async () => {
  const { workflow, artifacts, acceptUpdate } = createWorkflow();
  await workflow.prepare();
  await workflow.stop();
  await workflow.checkForUpdates();
  artifacts.restore.mockImplementationOnce(async () => undefined);
  const failure = new CodedError('LOCAL_ARTIFACT_DOWNLOAD_FAILED');
  artifacts.prepare.mockRejectedValueOnce(failure);
  await expect(workflow.prepare()).rejects.toBe(failure);
  expect(acceptUpdate).not.toHaveBeenCalled();
  expect(await workflow.prepare()).toMatchObject({ phase: 'ready', manifest: { version: '1' } });

  await workflow.stop();
  expect(await workflow.checkForUpdates()).toMatchObject({ phase: 'awaiting_confirmation' });
  expect(await workflow.prepare()).toMatchObject({ phase: 'ready', manifest: { version: '2' } });
  expect(acceptUpdate).toHaveBeenCalledOnce();
});

test('installs files again that were damaged after their installation', async () => {
  const { workflow, runtime } = createWorkflow();
  await workflow.prepare();
  await workflow.stop();
  const failure = new CodedError('LOCAL_ARTIFACT_REFUSED');
  runtime.start.mockRejectedValueOnce(failure);
  await expect(workflow.start()).rejects.toBe(failure);
  expect(workflow.getState()).toMatchObject({ phase: 'failed', artifacts: undefined });
  expect(await workflow.prepare()).toMatchObject({ phase: 'ready' });
});

test('installs a newer runtime with the next preparation', async () => {
  const { workflow, artifacts } = createWorkflow();
  await workflow.prepare();
  expect(await workflow.checkForUpdates()).toMatchObject({ phase: 'ready' });
  await workflow.stop();
  await workflow.prepare();
  const manifest = expect.objectContaining({ version: '2' });
  expect(artifacts.restore).toHaveBeenLastCalledWith(
    manifest,
    expect.any(String),
    expect.anything(),
  );
});
