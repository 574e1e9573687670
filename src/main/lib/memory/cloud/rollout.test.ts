import { beforeAll, expect, it, onTestFinished } from 'vitest';
import { getGateRegistry } from '#main/lib/config/gates/gate-registry.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import {
  cloudMemoryGateKey,
  getCloudMemoryRolloutPolicy,
  isCloudMemoryRolloutConfirmed,
  registerCloudMemoryRolloutFeature,
  resetCloudMemoryRollout,
} from './rollout.ts';

beforeAll(() => AppProfile.bootstrap(profileDefinition));

it('follows what the service says about the registered account', () => {
  let value: unknown;
  let isCurrent = true;
  const scope = { userId: 'ann', orgId: 'org', isCurrent: () => isCurrent };
  const registry = getGateRegistry();
  registry.open({
    userId: 'ann',
    clientVersion: '1',
    sourceKey: 'test',
    getAuthToken: async () => '',
    isCurrent: () => true,
  });
  onTestFinished(() => {
    registry.unsealRegistry();
    resetCloudMemoryRollout();
  });
  registerCloudMemoryRolloutFeature(scope);
  expect(isCloudMemoryRolloutConfirmed()).toBe(false);
  registry.seal({
    isConfirmed: () => true,
    getValue: (_namespace, key) => (key === cloudMemoryGateKey ? value : undefined),
    watch: () => {},
  });
  const receive = (next: unknown) => {
    value = next;
    registry.dispatch();
    return getCloudMemoryRolloutPolicy();
  };
  expect(getCloudMemoryRolloutPolicy().enabled).toBe(false);
  expect(receive('{"enabled":true,"cloudRecallSharePercent":100}')).toEqual({
    enabled: true,
    cloudRecallEnabled: true,
    cloudReflectionEnabled: false,
  });
  expect(getCloudMemoryRolloutPolicy({ userId: 'ann', orgId: 'other' }).enabled).toBe(false);
  expect(receive('not JSON').enabled).toBe(true);
  expect(receive({ enabled: true })).toMatchObject({ enabled: true, cloudRecallEnabled: false });
  isCurrent = false;
  expect(receive({ enabled: false }).enabled).toBe(true);
  isCurrent = true;
  expect(receive(undefined).enabled).toBe(false);
});
