import { beforeEach, expect, test, vi } from 'vitest';
import { identityPreferenceKey } from '#main/lib/data/settings/setting-keys.ts';
import { readStoredSetting, writeStoredSetting } from '#main/lib/data/settings/settings.ts';
import type { PermissionMode } from '#shared/chat-session/permission-mode.ts';
import { silentLogger } from '#shared/logger.ts';
import { SECURITY_POLICY_MODE_DOCUMENTS } from '#shared/profile/security-policy.ts';
import { openTestDatabase } from '#test/database.ts';
import { installTestIdentity, runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { createAutoPassAllSwitch } from './auto-pass-all.ts';
import { PermissionModeService } from './permission-mode-service.ts';
import { PermissionPreference } from './permission-preference.ts';

interface Environment {
  disabled?: PermissionMode[];
  hasSandbox?: boolean;
  waitForSandbox?: () => Promise<boolean>;
  reviewModel?: { available: boolean; transient: boolean };
  generation?: number;
  autoPassAll?: string;
  clearLinuxExecutionGrants?: () => void;
}

beforeEach(() => installTestIdentity());

/** Creates the service as after an application start. The test may change `environment` later. */
function openService(environment: Environment = {}): PermissionModeService {
  const log = silentLogger;
  const secrets = {
    encrypt: (text: string) => Buffer.from(`sealed ${text}`),
    decrypt: (bytes: Uint8Array) => {
      const text = Buffer.from(bytes).toString();
      if (!text.startsWith('sealed ')) throw new Error('Broken seal');
      return text.slice('sealed '.length);
    },
  };
  const readDocuments = () =>
    Object.entries(SECURITY_POLICY_MODE_DOCUMENTS).map(([mode, document]) => [
      mode,
      { ...document, enabled: !environment.disabled?.includes(mode as PermissionMode) },
    ]);
  const hasSandbox = (): boolean => environment.hasSandbox === true;
  return new PermissionModeService({
    preference: new PermissionPreference({ secrets: () => secrets, log }),
    securityPolicy: () => Object.fromEntries(readDocuments()),
    getProfileGeneration: () => environment.generation ?? 0,
    sandbox: {
      isRestrictedAccessAvailable: hasSandbox,
      isAutoReviewSandboxEnabled: hasSandbox,
      clearLinuxExecutionGrants: () => environment.clearLinuxExecutionGrants?.(),
    },
    waitForSandbox: async () => environment.waitForSandbox?.() ?? true,
    findReviewModel: async () => environment.reviewModel ?? { available: false, transient: false },
    isDeprecatedAutoPassAllEnabled: createAutoPassAllSwitch({
      processEnvironment: {},
      loadDotEnv: () => ({ AUTO_PASS_ALL: environment.autoPassAll }),
      log,
    }),
    platform: 'linux',
    log,
  });
}

test('the choice survives a restart, and an organisation can overrule it without changing it', async () => {
  openTestDatabase();
  expect(openService().getState()).toEqual({
    mode: 'request_approval',
    source: 'default',
    unavailableModes: ['restricted_access', 'auto_review'],
  });
  await openService().setMode('full_access');
  expect(openService({ disabled: ['full_access'] }).getState()).toMatchObject({
    mode: 'request_approval',
    disabledModes: ['full_access'],
    fallbackFrom: 'full_access',
  });
  expect(openService().getState()).toMatchObject({ mode: 'full_access', source: 'user' });
  const disabled = openService({ disabled: ['full_access'] });
  await expect(disabled.setMode('full_access')).rejects.toThrow('DISABLED');
  await expect(openService().setMode('restricted_access')).rejects.toThrow('UNAVAILABLE');
  expect(() => openService().commitMode('auto_review')).toThrow('UNAVAILABLE');
});

test('AUTO_PASS_ALL shows as full access, if the organisation allows that and until the user chooses', async () => {
  openTestDatabase();
  const modeWith = (environment: Environment) => openService(environment).getState().mode;
  expect(modeWith({ autoPassAll: 'TRUE' })).toBe('request_approval');
  expect(modeWith({ autoPassAll: 'true', disabled: ['full_access'] })).toBe('request_approval');
  const service = openService({ autoPassAll: 'true' });
  expect(service.getState()).toMatchObject({ mode: 'full_access', source: 'system' });
  expect((await service.setMode('request_approval')).mode).toBe('request_approval');
  // An agent's command could write the switch into the file, and would have full access after a restart.
  expect(modeWith({ autoPassAll: 'true' })).toBe('request_approval');
});

test('a sandbox enables restricted access and automatic review', () =>
  runWithTestIdentity(async () => {
    openTestDatabase();
    const clearLinuxExecutionGrants = vi.fn<() => void>();
    const environment: Environment = { hasSandbox: true };
    const service = openService(environment);
    expect(service.getState().mode).toBe('request_approval');
    expect(service.getAvailableState()).toMatchObject({ mode: 'restricted_access' });
    await expect(service.setMode('auto_review')).rejects.toThrow('UNAVAILABLE');

    environment.reviewModel = { available: true, transient: false };
    expect(await service.setMode('auto_review')).toMatchObject({ mode: 'auto_review' });
    environment.reviewModel = { available: false, transient: true };
    expect(await service.getAutoReviewAvailability()).toEqual({ available: false });
    expect(service.getState()).toMatchObject({ fallbackFrom: 'auto_review' });
    environment.reviewModel = { available: true, transient: false };
    await service.getAutoReviewAvailability();
    expect(service.getState().mode).toBe('auto_review');

    environment.clearLinuxExecutionGrants = clearLinuxExecutionGrants;
    environment.reviewModel = { available: false, transient: false };
    await service.getAutoReviewAvailability();
    expect(service.getState()).toMatchObject({ mode: 'request_approval', source: 'system' });
    expect(clearLinuxExecutionGrants).toHaveBeenCalledOnce();
  }));

test('automatic review outlasts a restart, although the first page asks before the sandbox has started', () =>
  runWithTestIdentity(async () => {
    openTestDatabase();
    const reviewModel = { available: true, transient: false };
    await openService({ hasSandbox: true, reviewModel }).setMode('auto_review');

    const failing = openService({ reviewModel, waitForSandbox: async () => false });
    expect(await failing.refreshAvailableState()).toMatchObject({ fallbackFrom: 'auto_review' });
    const environment: Environment = {
      reviewModel,
      waitForSandbox: async () => (environment.hasSandbox = true),
    };
    expect(await openService(environment).refreshAvailableState()).toMatchObject({
      mode: 'auto_review',
      source: 'user',
    });
  }));

test('a change between other modes keeps the execution grants and tells the availability listeners', async () => {
  openTestDatabase();
  const clearLinuxExecutionGrants = vi.fn<() => void>();
  const service = openService({ clearLinuxExecutionGrants });
  const events: string[] = [];
  service.onAvailabilityChanged(() => events.push('availability'));
  service.onStateChanged(({ mode }) => events.push(mode));
  await service.setMode('full_access');
  expect(events).toEqual(['full_access', 'availability']);
  expect(clearLinuxExecutionGrants).not.toHaveBeenCalled();
});

test('a review model result is ignored once its context has changed', () =>
  runWithTestIdentity(async () => {
    openTestDatabase();
    const environment: Environment = {
      hasSandbox: true,
      reviewModel: { available: true, transient: false },
    };
    const service = openService(environment);
    await service.setMode('full_access');
    await service.getAutoReviewAvailability();
    environment.disabled = ['full_access'];
    expect(service.getState()).toMatchObject({ mode: 'auto_review', fallbackFrom: 'full_access' });
    environment.generation = 1;
    expect(service.getState().mode).toBe('request_approval');

    const answer = service.setMode('auto_review');
    environment.generation = 2;
    await expect(answer).rejects.toThrow('UNAVAILABLE');
  }));

test('a choice that waits for a review model gives way to a later one', () =>
  runWithTestIdentity(async () => {
    openTestDatabase();
    const reviewModel = { available: true, transient: false };
    const service = openService({ hasSandbox: true, reviewModel });
    const earlier = service.setMode('auto_review');
    await service.setMode('restricted_access');
    expect(await earlier).toMatchObject({ mode: 'restricted_access' });
    expect(service.getState().mode).toBe('restricted_access');
  }));

test('each account has its own mode, and the one chosen before that goes to whoever is signed in at the update', async () => {
  openTestDatabase();
  const sealed = Buffer.from('sealed __permissionMode:full_access').toString('base64');
  writeStoredSetting('__permissionMode', sealed);
  const service = openService();
  const modeOf = (name: string, from = service) =>
    runWithTestIdentity(() => from.getState().mode, name);
  expect([modeOf('ann'), modeOf('bob')]).toEqual(['full_access', 'request_approval']);
  await runWithTestIdentity(() => service.setMode('request_approval'), 'ann');
  await runWithTestIdentity(() => service.setMode('full_access'), 'bob');
  const afterRestart = openService();
  expect([modeOf('ann', afterRestart), modeOf('bob', afterRestart)]).toEqual([
    'request_approval',
    'full_access',
  ]);
});

test('nobody gains rights by writing to the database', async () => {
  openTestDatabase();
  const keyOf = (name: string): string =>
    identityPreferenceKey(testIdentityScope(name).identityKey, '__permissionMode');
  await runWithTestIdentity(() => openService().setMode('full_access'), 'ann');
  for (const forged of [
    'full_access',
    Buffer.from('full_access').toString('base64'),
    // This value was encrypted by the application, but for another purpose.
    Buffer.from('sealed full_access').toString('base64'),
    // This is another account's.
    readStoredSetting(keyOf('ann')),
  ]) {
    writeStoredSetting(keyOf('owner'), forged);
    expect(openService().getState().mode).toBe('request_approval');
  }
});
