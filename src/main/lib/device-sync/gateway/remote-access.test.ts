import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeAll, expect, onTestFinished, test } from 'vitest';
import { getGateRegistry } from '#main/lib/config/gates/gate-registry.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { openTestDatabase } from '#test/database.ts';
import { installTestIdentity, runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { devicePolicyFile, isDisabledOnDevice, readDevicePolicy } from './managed-device-policy.ts';
import {
  isAcpHostEnabled,
  onRemoteAccessChanged,
  resolveConnectablePublication,
  setAcpHostConnectionScope,
  setAcpHostPolicyAdmission,
  writeAcpHostEnabledSetting,
} from './remote-access.ts';
import { isRemoteAccessOffered, persistVisibleSnapshot } from './remote-rollout.ts';

beforeAll(() => AppProfile.bootstrap(profileDefinition));

/** Plays the service that offers remote access to users. */
function openRollout() {
  const registry = getGateRegistry();
  onTestFinished(() => registry.unsealRegistry());
  const answer = { isConfirmed: false, value: undefined as unknown };
  const restart = (): void => {
    registry.unsealRegistry();
    answer.isConfirmed = false;
    registry.open({
      userId: 'ann',
      clientVersion: '1',
      sourceKey: 'test',
      getAuthToken: async () => '',
      isCurrent: () => true,
    });
    registry.seal({
      isConfirmed: () => answer.isConfirmed,
      getValue: (_namespace, key) => (key === 'remote-access.enabled' ? answer.value : undefined),
      watch: () => {},
    });
  };
  restart();
  const receive = (value: unknown): void => {
    Object.assign(answer, { isConfirmed: true, value });
    registry.dispatch();
  };
  return { receive, restart };
}

test('the gateway learns whether other devices may connect, and which fact decides', () => {
  openTestDatabase();
  onTestFinished(installTestIdentity());
  const { receive } = openRollout();
  onTestFinished(() => {
    setAcpHostConnectionScope(undefined);
    setAcpHostPolicyAdmission(false);
    AppProfile.resetRuntimeOverride();
  });
  let changes = 0;
  onTestFinished(onRemoteAccessChanged(() => (changes += 1)));
  const expectFact = (fact: string, value?: boolean): void =>
    expect(resolveConnectablePublication()).toEqual(
      value === undefined ? { fact } : { value, fact },
    );

  expectFact('user-switch-unreadable');
  setAcpHostConnectionScope(testIdentityScope());
  expectFact('user-switch-off', false);
  expect([writeAcpHostEnabledSetting(true), writeAcpHostEnabledSetting(true)]).toEqual([
    true,
    false,
  ]);
  // Each user has a switch of their own.
  expect([isAcpHostEnabled(), runWithTestIdentity(isAcpHostEnabled, 'other')]).toEqual([
    true,
    false,
  ]);
  expectFact('runtime-not-accepting');
  setAcpHostPolicyAdmission(true);
  expectFact('user-switch-on-and-accepting', true);
  receive(false);
  expectFact('rollout-confirmed-denied', false);
  receive(true);
  const before = changes;
  AppProfile.applyRemoteOverride({ agent: { policy: { remoteControlDisabled: true } } });
  expect(changes).toBe(before + 1);
  expectFact('org-policy-disabled', false);
});

test('the last answer of the service counts until the next one', () => {
  openTestDatabase();
  const { receive, restart } = openRollout();
  expect(isRemoteAccessOffered('ann')).toBe(false);
  persistVisibleSnapshot('ann');
  receive(true);
  persistVisibleSnapshot('ann');
  restart();
  expect([isRemoteAccessOffered('ann'), isRemoteAccessOffered('bob')]).toEqual([true, false]);
  receive(undefined);
  persistVisibleSnapshot('ann');
  restart();
  expect(isRemoteAccessOffered('ann')).toBe(false);
});

test('an administrator can forbid remote access on a computer, and a policy that cannot be read does', () => {
  const file = path.join(temporaryDirectory(), 'policy.json');
  const read = (document: unknown, names: string[]) => {
    writeFileSync(file, JSON.stringify(document));
    return names.map((name) => readDevicePolicy(name, file));
  };
  expect(isDisabledOnDevice('a', file)).toBe(false);
  const policy = { schemaVersion: 1, a: {}, b: { disable: true }, c: { disable: 'yes' }, d: true };
  const states = ['released', 'disabled', 'invalid', 'invalid', 'released'];
  expect(read(policy, ['a', 'b', 'c', 'd', 'e'])).toEqual(states);
  expect(isDisabledOnDevice('a', file)).toBe(false);
  expect(read({ ...policy, schemaVersion: 2 }, ['a', 'e'])).toEqual([
    'unsupported-version',
    'unsupported-version',
  ]);
  expect(read([], ['a'])).toEqual(['invalid']);
  writeFileSync(file, '{');
  expect(isDisabledOnDevice('a', file)).toBe(true);
  expect(isDisabledOnDevice('a', path.dirname(file))).toBe(true);
  expect(devicePolicyFile('win32', { ProgramData: 'D:\\Data' })).toBe(
    'D:\\Data\\NuvikWork\\device-policy.json',
  );
});
