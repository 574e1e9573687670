import { expect, test } from 'vitest';
import { silentLogger as log } from '#shared/logger.ts';
import { openTestDatabase } from '#test/database.ts';
import { ShellEnvironmentChoice } from '../../shell/execution-environment.ts';
import { type HostPreparationStatus, unprivilegedHostStatus } from '../../shell/sandbox-backend.ts';
import { recoverSandboxHost } from './recovery.ts';
import { SandboxEnablement } from './sandbox-enablement.ts';

const broken = unprivilegedHostStatus('The account is missing');

function createEnablement(
  platform: NodeJS.Platform,
  status: HostPreparationStatus | Error,
  managed?: 'vzx',
) {
  openTestDatabase();
  const events: string[] = [];
  const choice = new ShellEnvironmentChoice({
    managed: () => managed,
    sandbox: () => ({ supported: true, available: true, unavailableReason: null }),
    platform,
    arch: 'x64',
    hasSandboxLayer: true,
    isSandboxExecutionGateEnabled: () => true,
    vmGate: { isVmV2GateEnabled: () => false, isVmV2UserOverridden: () => false },
  });
  const requestElevation = (): void => void events.push('elevation');
  const enablement = new SandboxEnablement({
    platform,
    choice,
    sandbox: {
      getHostPreparationStatus: () =>
        status instanceof Error ? Promise.reject(status) : Promise.resolve(status),
      async prepareHost() {
        if (status instanceof Error || !status.ready) throw new Error('Not ready');
      },
      repairHost: async ({ fault }) => void events.push(`repair ${fault}`),
    },
    recovery: {
      recover: (fault, steps) => recoverSandboxHost(fault, steps, { requestElevation, log }),
    },
    notifyEnabled: () => events.push('now on'),
    notifyFallback: (reason) => events.push(reason),
    log,
  });
  return { enablement, choice, events };
}

test.each([
  ['win32', broken, 'local', ['The account is missing']],
  [
    'win32',
    { ...broken, repairFault: 'acl', requiresElevation: true },
    'vzx',
    ['repair acl', 'elevation'],
  ],
  ['win32', new Error('Timed out'), 'vzx', []],
  ['linux', broken, 'vzx', []],
] as const)(
  'on %s, start-up with %j ends in "%s"',
  async (platform, status, environment, expected) => {
    const { enablement, choice, events } = createEnablement(platform, status);
    choice.setShellExecutionEnvironment('vzx', 'user');
    await enablement.reconcileSandboxHostOnStartup();
    expect([choice.getShellExecutionEnvironment(), events]).toEqual([environment, expected]);
  },
);

test('the sandbox is switched on once, and the user’s choice outlasts that', async () => {
  const { enablement, choice, events } = createEnablement('linux', unprivilegedHostStatus(null));
  await enablement.enableAutomatically();
  await enablement.enableAutomatically();
  expect(choice.getShellExecutionEnvironment()).toBe('vzx');
  expect(events).toEqual(['now on']);
  expect(await enablement.setSandboxExecutionEnabledByUser(false)).toEqual({
    success: true,
    environment: 'local',
  });
  await enablement.enableAutomatically();
  expect(choice.getShellExecutionEnvironment()).toBe('local');
  expect(events).toHaveLength(1);
});

test('a computer on which the sandbox does not work keeps its environment, without a notice', async () => {
  const { enablement, choice, events } = createEnablement('linux', broken);
  await enablement.enableAutomatically();
  expect([choice.getShellExecutionEnvironment(), events]).toEqual(['local', []]);
});

test.each([
  [true, undefined, 'local'],
  [false, 'vzx', 'vzx'],
] as const)(
  'switching to %s fails on a broken or managed host',
  async (enabled, managed, environment) => {
    const { enablement, choice } = createEnablement('linux', broken, managed);
    expect(await enablement.setSandboxExecutionEnabledByUser(enabled)).toMatchObject({
      success: false,
      environment,
    });
    expect(choice.getSandboxPreference()).toBeNull();
  },
);

test('the elevation prompt is raised once, and not again after it was dismissed', async () => {
  const { enablement } = createEnablement('win32', { ...broken, requiresElevation: true });
  await enablement.enableAutomatically();
  await enablement.enableAutomatically();
  expect(enablement.getElevationPrompt()).toEqual({
    id: 'sandbox-auto-enable-1',
    platform: 'win32',
  });
  enablement.dismissElevationPrompt();
  await enablement.enableAutomatically();
  expect(enablement.getElevationPrompt()).toBeUndefined();
});
