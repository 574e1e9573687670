import { expect, it, onTestFinished, vi } from 'vitest';
import { AppProfileFacade } from '#shared/profile/app-profile.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { signInTestAccount } from '#test/account.ts';
import { getAuthRuntimeProfileGeneration } from './profile-generation.ts';

it('invalidates guards and snapshots when the identity changes', async () => {
  const { backend, manager, signInAs } = await signInTestAccount();
  const heard: string[] = [];
  manager.onAuthContextCommitted(({ reason, identityBoundaryChanged }) =>
    heard.push(`${reason} ${identityBoundaryChanged}`),
  );
  manager.onAuthContextCleared(() => heard.push('cleared'));
  const isSame = manager.captureAuthOperationIdentity();
  const isUntouched = manager.captureStrictAuthOperationIdentity();
  const history = manager.getLocalHistoryContinuityKey();
  const context = manager.getAuthRuntimeLaunchContextSnapshot();
  expect([isSame?.(), isUntouched?.()]).toEqual([true, true]);

  backend.accounts.expireTokens();
  expect(await manager.calibrateIdentity()).toBe('success');
  expect([isSame?.(), isUntouched?.()]).toEqual([true, true]);
  await manager.startBrowserLogin();
  expect(manager.captureStrictAuthOperationIdentity()).toBeNull();
  await manager.waitForLogin();
  expect([isSame?.(), isUntouched?.()]).toEqual([false, false]);
  expect(context && manager.matchesAuthRuntimeIdentity(context)).toBe(true);
  expect(manager.getLocalHistoryContinuityKey()).not.toBe(history);

  await signInAs('local-harbour');
  expect(context && manager.matchesAuthRuntimeIdentity(context)).toBe(false);
  expect(manager.getActiveIdentity()).toMatchObject({ target: 'biz', orgId: 'org-harbour' });
  await manager.logout();
  expect(manager.getCommittedAuthContextSnapshot()).toBeNull();
  const signedIn = ['login true', 'identity-calibrated false'];
  expect(heard).toEqual(['identity-calibrated false', ...signedIn, ...signedIn, 'cleared']);
});

it('waits for the calibration of an identity whose verification has expired', async () => {
  const { backend, manager, signInAs } = await signInTestAccount();
  const context = manager.getAuthRuntimeContextSnapshot()!;
  const wait = (timeoutMs: number) =>
    manager.waitForExpectedRuntimeIdentityCalibration(context, timeoutMs);
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 31 * 24 * 60 * 60_000 });
  onTestFinished(() => void vi.useRealTimers());
  expect(manager.getBusinessIdentityReadiness().state).toBe('unavailable');
  expect(await wait(0)).toBe('pending');
  const answer = backend.faultInjector.hold({ path: '/user/info' });
  expect(await wait(20)).toBe('pending');
  expect(manager.getBusinessIdentityReadiness().state).toBe('recovering');
  answer();
  expect(await wait(5000)).toBe('ready');
  await signInAs('robin');
  expect(await wait(5000)).toBe('changed');
});

it('notices only changes of the settings that signing in depends on', () => {
  const profile = new AppProfileFacade();
  profile.bootstrap(profileDefinition);
  const generation = getAuthRuntimeProfileGeneration(profile);
  profile.applyRemoteOverride({ growth: { sources: { x: 'https://x.example' } } });
  expect(getAuthRuntimeProfileGeneration(profile)).toBe(generation);
  profile.applyRemoteOverride({ auth: { policy: { premiumDirectLogin: true } } });
  expect(getAuthRuntimeProfileGeneration(profile)).toBeGreaterThan(generation);
});
