import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, it, vi } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { parseGpuBlacklist, resolveGpuCompatibility } from './gpu-blacklist.ts';
import { type GpuConfig, WindowsGpuConfigService } from './gpu-config-service.ts';
import { initGpuGuard } from './gpu-guard.ts';
import { planGpuStartup } from './gpu-plan.ts';
import { emptyGpuState, type GpuRecoveryState } from './gpu-state.ts';

const bundled = [{ vendorId: 0x8086, deviceId: 0x8a53 }];
const release = { releaseKey: 'r1', reliableVersion: true };
const config: GpuConfig = { enabled: true, blacklist: bundled, blacklistSource: 'bundled' };

/** A computer whose adapter is known, after any number of launches. */
function stateWith(changes: Partial<GpuRecoveryState> = {}): GpuRecoveryState {
  const adapters = [{ vendorId: 0x10de, deviceId: 0x1234 }];
  const devices = { capturedAt: 1, source: 'browser', adapters } as const;
  return { ...emptyGpuState(), releaseKey: 'r1', devices, ...changes } as GpuRecoveryState;
}

/** The launch decides, its window opens, and it ends before that has shown that it works. */
function launchAndFail(state: GpuRecoveryState, id: string): GpuRecoveryState {
  const plan = planGpuStartup(state, config, release);
  const { mode, reason } = plan;
  const attempt = { id, releaseKey: 'r1', mode, reason, phase: 'starting', startedAt: 1 } as const;
  const trial = reason === 'trial' ? 'running' : plan.state.trial;
  return { ...plan.state, trial, attempt };
}

describe('the plan of a launch', () => {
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

it('takes a list of adapters as a whole or not at all', () => {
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

describe('the settings of this computer', () => {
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
  ])('%j change %j', (stored, changes) => {
    expect(open(stored).store.readLocalConfigSync()).toEqual({ ...config, ...changes });
  });

  it('keep what else stands in the file, and refuse one that is not understood', () => {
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

  it('come with experiences that are forgotten when they cannot be true', () => {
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
});

it('draws with the adapter where that is known to work', async () => {
  const prepare = vi.fn<() => Promise<{ plan: { mode: 'gpu' | 'software' } }>>();
  prepare.mockResolvedValueOnce({ plan: { mode: 'gpu' } });
  prepare.mockRejectedValueOnce(new Error('No profile'));
  expect(await initGpuGuard('linux', prepare)).toBe(false);
  expect(await initGpuGuard('darwin', prepare)).toBe(true);
  expect(await initGpuGuard('win32', prepare)).toBe(true);
  expect(await initGpuGuard('win32', prepare)).toBe(false);
});
