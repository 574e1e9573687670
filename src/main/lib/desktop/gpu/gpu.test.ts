import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, it, vi } from 'vitest';
import { retryFileOperationSync } from '#platform/system/retry-file-operation.ts';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { parseGpuBlacklist, resolveGpuCompatibility } from './gpu-blacklist.ts';
import { type GpuConfig, WindowsGpuConfigService } from './gpu-config-service.ts';
import { initGpuGuard, setGpuAccelerationEnabled } from './gpu-guard.ts';
import { planGpuStartup } from './gpu-plan.ts';
import { readReleaseContext } from './gpu-startup.ts';
import { emptyGpuState, type GpuRecoveryState } from './gpu-state.ts';

const bundled = [{ vendorId: 0x8086, deviceId: 0x8a53 }];
const release = { releaseKey: 'r1', reliableVersion: true };
const config: GpuConfig = { enabled: true, blacklist: bundled, blacklistSource: 'bundled' };

/** Returns the state of a computer whose adapter is known. */
function stateWith(changes: Partial<GpuRecoveryState> = {}): GpuRecoveryState {
  const adapters = [{ vendorId: 0x10de, deviceId: 0x1234 }];
  const devices = { capturedAt: 1, source: 'browser', adapters } as const;
  return { ...emptyGpuState(), releaseKey: 'r1', devices, ...changes } as GpuRecoveryState;
}

/** Simulates a launch that ends before its window has rendered. */
function launchAndFail(state: GpuRecoveryState, id: string): GpuRecoveryState {
  const plan = planGpuStartup(state, config, release);
  const { mode, reason } = plan;
  const attempt = { id, releaseKey: 'r1', mode, reason, phase: 'starting', startedAt: 1 } as const;
  const trial = reason === 'trial' ? 'running' : plan.state.trial;
  return { ...plan.state, trial, attempt };
}

describe('the start-up plan', () => {
  it('tries software once after two failed starts, then trusts the adapter again', () => {
    let state = stateWith();
    const reasons: string[] = [];
    for (const id of ['1', '2', '3', '4', '5', '6']) {
      reasons.push(planGpuStartup(state, config, release).reason);
      state = launchAndFail(state, id);
    }
    expect(reasons).toEqual(['default', 'default', 'trial', 'default', 'default', 'default']);
    const next = { ...release, releaseKey: 'r2' };
    expect(planGpuStartup(state, config, next).state).toMatchObject({
      consecutiveFailures: 0,
      trial: 'not-tried',
    });
  });

  const autoDisabled = { reason: 'gpu-process-failure', releaseKey: 'r0', at: 1 } as const;
  it.each([
    ['an unknown computer', { devices: undefined }, {}, false, 'devices-unknown'],
    [
      'a listed adapter',
      { autoDisabled },
      { blacklist: [{ vendorId: 0x10de, deviceId: 0x1234 }] },
      false,
      'blacklist',
    ],
    ['an adapter that failed', { autoDisabled }, {}, false, 'gpu-failure'],
    ['a new reset token', { autoDisabled }, { recoveryResetToken: 'x' }, false, 'default'],
    [
      'a token that was used',
      { autoDisabled, lastRecoveryResetToken: 'x' },
      { recoveryResetToken: 'x' },
      false,
      'gpu-failure',
    ],
    [
      'acceleration switched off',
      {},
      { enabled: false, recoveryResetToken: 'x' },
      false,
      'local-disabled',
    ],
    ['a safe start', { trial: 'pending' }, {}, true, 'safe-argument'],
  ] as const)('for %s', (_what, state, settings, isSafe, reason) => {
    const before = stateWith(state as Partial<GpuRecoveryState>);
    const copy = structuredClone(before);
    const plan = planGpuStartup(before, { ...config, ...settings } as GpuConfig, release, isSafe);
    expect(plan).toMatchObject({ reason, mode: reason === 'default' ? 'gpu' : 'software' });
    expect(before).toEqual(copy);
  });
});

it('rejects a whole blacklist for one invalid rule', () => {
  const rule = (vendorId: string, deviceId = '8a53') => ({ vendorId, deviceId });
  expect(parseGpuBlacklist([rule('0X8086'), rule('10de'), rule('8086')])).toEqual([
    { vendorId: 0x10de, deviceId: 0x8a53 },
    { vendorId: 0x8086, deviceId: 0x8a53 },
  ]);
  for (const bad of ['0x0000', '86', '08086', 'g086']) {
    expect(parseGpuBlacklist([rule('8086'), rule(bad)])).toBe(null);
  }
  expect(
    resolveGpuCompatibility({ localConfigFileName: '../x.json', blacklist: [rule('1')] }),
  ).toEqual(resolveGpuCompatibility(undefined));
  expect(resolveGpuCompatibility(undefined).blacklist).toEqual(bundled);
});

describe('the GPU files', () => {
  function open(stored?: unknown) {
    const directory = temporaryDirectory();
    const file = path.join(directory, 'gpu-config.json');
    if (stored !== undefined) writeFileSync(file, JSON.stringify(stored));
    const store = new WindowsGpuConfigService({ directory, blacklist: bundled, log: silentLogger });
    return { store, file };
  }

  it.each([
    [undefined, {}],
    [[], {}],
    [{ schemaVersion: 2, enabled: false }, {}],
    [{ enabled: 'no' }, {}],
    [{ enabled: false, blacklist: [{ vendorId: 'x' }] }, { enabled: false }],
    [{ blacklist: [] }, { blacklist: [], blacklistSource: 'local-config' }],
    [{ recoveryResetToken: 'a'.repeat(129) }, {}],
    [{ recoveryResetToken: 'a' }, { recoveryResetToken: 'a' }],
  ])('read %j as the defaults with %j', (stored, changes) => {
    expect(open(stored).store.readLocalConfigSync()).toEqual({ ...config, ...changes });
  });

  it('keep unknown fields, and are not overwritten when they are invalid', () => {
    const { store, file } = open({ note: 'ours', recoveryResetToken: 'a' });
    expect(store.setEnabledSync(false)).toMatchObject({ enabled: false, recoveryResetToken: 'a' });
    const stored = { note: 'ours', recoveryResetToken: 'a', schemaVersion: 1, enabled: false };
    expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual(stored);
    expect(open().store.setEnabledSync(false).enabled).toBe(false);
    expect(() => open({ schemaVersion: 2 }).store.setEnabledSync(true)).toThrow(
      'GPU_CONFIG_VERSION_UNSUPPORTED',
    );
    expect(() => open([]).store.setEnabledSync(true)).toThrow('GPU_CONFIG_INVALID');
  });

  it('discard an invalid recovery state', () => {
    const { store } = open();
    const state = stateWith({ consecutiveFailures: 1 });
    store.updateStateSync(() => state);
    expect(store.readStateSync()).toEqual(state);
    expect(() => store.updateStateSync((old) => ({ ...old, consecutiveFailures: 3 }))).toThrow(
      'GPU_STATE_INVALID',
    );
    mkdirSync(path.dirname(store.statePath), { recursive: true });
    writeFileSync(store.statePath, JSON.stringify({ ...state, consecutiveFailures: 3 }));
    expect(store.readStateSync()).toEqual(emptyGpuState());
  });

  it('start from a template, which never replaces a choice made on Windows', async () => {
    const { store, file } = open();
    await store.ensureTemplate();
    expect(readFileSync(file, 'utf8')).toBe('{\n  "schemaVersion": 1,\n  "enabled": true\n}\n');
    const settings = await setGpuAccelerationEnabled(false, 'win32', async () => ({ store }));
    expect(settings).toEqual({ enabled: false, supported: true });
    await store.ensureTemplate();
    expect(store.readLocalConfigSync().enabled).toBe(false);
  });

  it('store the adapters without losing a concurrent update', async () => {
    const { store } = open();
    const { devices } = stateWith();
    let updates = 0;
    const updateState = (): boolean => {
      store.updateStateSync((state) => ({ ...state, releaseKey: `r${++updates}` }));
      return true;
    };
    expect(await store.updateDevices(devices, () => false)).toBe(false);
    const saving = store.updateDevices(devices, () => true);
    updateState();
    expect(await saving).toBe(true);
    expect(store.readStateSync()).toMatchObject({ releaseKey: 'r1', devices });
    await expect(store.updateDevices(devices, updateState)).rejects.toThrow(
      'GPU_STATE_CHANGED_DURING_DEVICE_SAVE',
    );
    expect(readdirSync(path.dirname(store.statePath))).toEqual(['windows-gpu-state.json']);
  });
});

it('decides on GPU acceleration for each platform', async () => {
  const prepare = vi.fn<() => Promise<{ plan: { mode: 'gpu' | 'software' } }>>();
  prepare.mockResolvedValueOnce({ plan: { mode: 'gpu' } });
  prepare.mockRejectedValueOnce(new Error('No profile'));
  expect(await initGpuGuard('linux', prepare)).toBe(false);
  expect(await initGpuGuard('darwin', prepare)).toBe(true);
  expect(await initGpuGuard('openharmony', prepare)).toBe(true);
  expect(await initGpuGuard('win32', prepare)).toBe(true);
  expect(await initGpuGuard('win32', prepare)).toBe(false);
});

it.each([
  ['a plain version', '', () => 'C:/App', 'C:/App', false],
  ['a commit id', 'abcdef1', () => 'C:/App', 'C:/App', true],
  ['no install root', 'abcdef1', () => expect.unreachable(), '/device', false],
])('identifies a release with %s', (_what, commitId, readInstallRoot, root, reliableVersion) => {
  const build = { channel: 'stable', commitId } as const;
  const deps = { readVersion: () => '1.2.3', readInstallRoot, build, log: silentLogger };
  expect(readReleaseContext('/device', deps)).toEqual({
    releaseKey: JSON.stringify([root, 'stable', '1.2.3', commitId]),
    reliableVersion,
  });
});

it('reports each retry of a file operation', () => {
  const retries: number[][] = [];
  const fail = () => {
    throw Object.assign(new Error('Busy'), { code: 'EBUSY' });
  };
  const onRetry = (_error: unknown, ...retry: number[]) => void retries.push(retry);
  expect(() =>
    retryFileOperationSync(fail, { delaysMs: [0, 1], errorCodes: ['EBUSY'], onRetry }),
  ).toThrow('Busy');
  expect(retries).toEqual([
    [1, 0],
    [2, 1],
  ]);
});
