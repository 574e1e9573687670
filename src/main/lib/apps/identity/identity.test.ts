import { beforeAll, expect, it, onTestFinished } from 'vitest';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { installLocalIdentitySource } from '#main/auth/identity/scope.ts';
import { installIdentityStartupRoots } from '#main/lib/data/paths/startup-roots.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import type { InstallationRecord } from '../packages/store/installation-record.ts';
import {
  captureCurrentHostIdentityLease,
  captureHostIdentityLease,
  type NkappAccessRule,
  nkappAccessForIdentity,
  resolveNkappIdentityAccess,
  runWithHostIdentityLease,
  waitForNkappIdentity,
} from './host-identity.ts';

beforeAll(() => {
  const roots = { userData: '/test/data', sdkRoot: '/test/home' };
  installIdentityStartupRoots(roots, roots);
});

const person = { identityKey: 'v2:["main","personal","7",null]' };
const member = { identityKey: 'v2:["main","organization","7","org"]' };
const none = { visible: false, enabled: false };
const all = { visible: true, enabled: true };

it.each<[NkappAccessRule | undefined, typeof person | undefined, typeof all]>([
  [undefined, undefined, all],
  [{ accounts: ['7'] }, undefined, none],
  [{ accounts: ['7'] }, person, all],
  [{ accounts: ['8'] }, person, none],
  [{ organizations: ['org'] }, person, none],
  [{ organizations: ['org'] }, member, all],
  [{ accounts: ['8'], organizations: ['org'] }, member, none],
  [{ visible: true, enabled: false }, person, { visible: true, enabled: false }],
  [{ visible: false, enabled: true }, person, none],
])('the rule %o gives %o %o', (rule, scope, access) => {
  expect(resolveNkappIdentityAccess(rule, scope)).toEqual(access);
});

it('offers only what the platform and the user settings admit', () => {
  runWithTestIdentity(() => {
    const admission = { framework: true, userApps: false };
    const access = nkappAccessForIdentity(captureCurrentHostIdentityLease(), {
      readRule: () => undefined,
      frameworkEnabled: () => admission.framework,
      userAppsEnabled: () => admission.userApps,
      isHostIntegrationApp: (appId) => appId === 'built-in',
      assertHostIntegrationInstallation: () => {
        throw new Error('changed');
      },
    });
    const installed = (appId: string) => () =>
      access.assertInstalled({ appId } as InstallationRecord);
    expect([access.read('built-in'), access.read('other')]).toEqual([all, none]);
    expect(installed('other')).toThrow('NKAPP is unavailable for this identity');
    expect(installed('built-in')).toThrow('changed');
    admission.userApps = true;
    expect(installed('other')).not.toThrow();
    admission.framework = false;
    expect([access.read('built-in'), access.read('other')]).toEqual([none, none]);
  });
});

/** An account whose state the test changes. */
function createAccount() {
  const resumed = new Emitter();
  const state: { active?: LocalIdentityScope; paused?: LocalIdentityScope } = {};
  onTestFinished(
    installLocalIdentitySource({
      get activeScope() {
        return state.active;
      },
      get pausedScope() {
        return state.paused;
      },
      requireScope() {
        if (state.active) return state.active;
        throw new LocalIdentityError('IDENTITY_REQUIRED');
      },
      waitForScope: () => new Promise((resolve) => void resumed.on(() => resolve())),
    }),
  );
  const set = (active?: LocalIdentityScope, paused?: LocalIdentityScope): void => {
    Object.assign(state, { active, paused });
    if (active) resumed.emit();
  };
  return set;
}

it('a lease lasts as long as its identity, and waits while that is paused', async () => {
  const set = createAccount();
  const scope = testIdentityScope('ann');
  expect(captureHostIdentityLease).toThrow('IDENTITY_REQUIRED');
  set(scope);
  const lease = captureCurrentHostIdentityLease();
  expect(lease.root).toMatch(/^\/test\/home\/identities\/[\da-f]+\/nkapp$/);
  expect(runWithHostIdentityLease(lease, captureHostIdentityLease)).toBe(lease);
  set(undefined, scope);
  const pause = new LocalIdentityError('IDENTITY_AUTHORIZATION_PAUSED');
  expect(lease.assertCurrent).toThrow(pause.message);
  const waiting = waitForNkappIdentity(lease);
  set(scope);
  await waiting;
  set(testIdentityScope('bob'));
  await expect(waitForNkappIdentity(lease)).rejects.toThrow('IDENTITY_SCOPE_STALE');
});
