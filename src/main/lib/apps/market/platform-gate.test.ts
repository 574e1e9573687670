import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { getGateRegistry } from '#main/lib/config/gates/gate-registry.ts';
import type { FeatureScope } from '#main/lib/config/gates/feature-scope.ts';
import { silentLogger } from '#shared/logger.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { openTestDatabase } from '#test/database.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { NkappAdmission, nkofficeOpenContext } from './platform-gate.ts';
import { type AutoUpdateScope, AutoUpdatePolicies } from './update-policy.ts';

const sourceKey = JSON.stringify([serviceOrigins.config, 'production']);

const scope: AutoUpdateScope = {
  product: 'product',
  profileId: 'profile',
  modeId: 'standard',
  sourceKey,
  clientVersion: '1.0.0',
};

function createPolicies(directory: string) {
  const state = { isEnabledByProfile: true, scope: scope as AutoUpdateScope | undefined };
  const policies = new AutoUpdatePolicies({
    isEnabledByProfile: () => state.isEnabledByProfile,
    readScope: () => state.scope,
    directory: () => directory,
    log: silentLogger,
  });
  return { state, policies };
}

it('resolves the update policy and counts its changes', async () => {
  const directory = path.join(temporaryDirectory(), 'policies');
  const { policies, state } = createPolicies(directory);
  const generations: number[] = [];
  policies.onChange(() => {
    throw new Error('A listener fails');
  });
  policies.onChange(({ generation }) => generations.push(generation));
  expect(policies.read()).toMatchObject({ enabled: false, reason: 'mirt-policy-unavailable' });
  await policies.update({ enabled: true, allowedAppIds: ['b', 'a', 'b'] });
  expect(policies.read()).toMatchObject({
    enabled: true,
    allowedAppIds: ['a', 'b'],
    source: 'mirt-device',
    reason: 'mirt-enabled',
    generation: 2,
  });
  await policies.update({ enabled: true, allowedAppIds: ['b', '*'] });
  expect(policies.read().allowedAppIds).toEqual(['*']);

  // The policy also applies after a start without a network, but only to its own scope.
  const offline = createPolicies(directory);
  expect(offline.policies.read()).toMatchObject({ enabled: true, generation: 1 });
  offline.state.scope = { ...scope, clientVersion: '2.0.0' };
  expect(offline.policies.read()).toMatchObject({ enabled: false, generation: 2 });
  offline.state.scope = undefined;
  expect(offline.policies.read().reason).toBe('mirt-source-unavailable');

  await policies.update({ enabled: false, allowedAppIds: ['a'] });
  expect(policies.read()).toMatchObject({ generation: 4, reason: 'mirt-disabled' });
  await policies.update({ enabled: true });
  expect(policies.read()).toMatchObject({ generation: 4, reason: 'empty-allowlist' });
  expect(generations).toEqual([1, 2, 3, 4]);
  state.isEnabledByProfile = false;
  expect(policies.read()).toMatchObject({ source: 'profile', reason: 'profile-disabled' });
  await policies.update(undefined);
  expect(readdirSync(directory)).toEqual([]);
});

it('ignores a policy file that is damaged, too large or of another scope', async () => {
  const directory = path.join(temporaryDirectory(), 'policies');
  await createPolicies(directory).policies.update({ enabled: true, allowedAppIds: ['a'] });
  const [name = ''] = readdirSync(directory);
  const file = path.join(directory, name);
  const text = readFileSync(file, 'utf8');
  const read = (content: string) => {
    writeFileSync(file, content);
    return createPolicies(directory).policies.read().reason;
  };
  const limit = 512 * 1024;
  expect(read(text.padEnd(limit))).toBe('mirt-enabled');
  for (const content of [text.padEnd(limit + 1), '{', text.replace('standard', 'other')]) {
    expect(read(content)).toBe('mirt-policy-unavailable');
  }
});

function openGate() {
  openTestDatabase();
  const registry = getGateRegistry();
  onTestFinished(() => registry.unsealRegistry());
  const { policies } = createPolicies(path.join(temporaryDirectory(), 'policies'));
  const profile = { allows: true };
  const create = () =>
    new NkappAdmission({ isAllowedByProfile: () => profile.allows, policies, log: silentLogger });
  let value: unknown;
  let isConfirmed = false;
  const start = (admission: NkappAdmission, userId = 'user'): void => {
    isConfirmed = false;
    registry.unsealRegistry();
    const source: FeatureScope = {
      userId,
      clientVersion: '1.0.0',
      sourceKey,
      getAuthToken: async () => 'token',
      isCurrent: () => true,
    };
    registry.open(source);
    admission.registerNkappFeature(source);
    registry.seal({ isConfirmed: () => isConfirmed, getValue: () => value, watch: () => {} });
  };
  const deliver = (next: unknown): void => {
    value = next;
    isConfirmed = true;
    registry.dispatch();
  };
  return { create, start, deliver, policies, profile, registry };
}

it('admits applications as the service says, and remembers it for the next start', async () => {
  const { create, start, deliver, policies, profile, registry } = openGate();
  const admission = create();
  let changes = 0;
  admission.subscribe(() => (changes += 1));
  start(admission);
  expect(admission.read().state).toBe('undecided');

  deliver({ enabled: true, autoUpdate: { enabled: true, allowedAppIds: ['a'] } });
  expect(admission.read()).toMatchObject({ state: 'enabled', userAppsEnabled: true });
  await eventually(() => policies.read().allowedAppIds).toEqual(['a']);
  for (const invalid of ['{', { enabled: 'yes' }, { enabled: true, autoUpdate: { enabled: 1 } }]) {
    deliver(invalid);
    expect(admission.read().state).toBe('enabled');
    expect(policies.read().allowedAppIds).toEqual(['a']);
  }

  const restarted = create();
  start(restarted);
  expect(restarted.read().state).toBe('enabled');
  start(restarted, 'other');
  expect(restarted.read().state).toBe('undecided');

  start(admission);
  deliver('{"enabled":true,"userApps":false}');
  expect(admission.read()).toMatchObject({ state: 'enabled', userAppsEnabled: false });
  await eventually(() => policies.read().enabled).toBe(false);
  profile.allows = false;
  expect(admission.read().state).toBe('disabled');
  admission.refresh();
  profile.allows = true;
  deliver(undefined);
  expect(admission.read().state).toBe('disabled');
  expect(changes).toBe(3);
  registry.resetFeatureGateStates('auth-transition');
  expect(admission.read().state).toBe('undecided');
});

it('describes how the office component was opened, in known words only', () => {
  expect(nkofficeOpenContext({ source: 'file_card', session_kind: 'x' })).toEqual({
    source: 'file_card',
    session_kind: 'unknown',
    file_presence: 'unknown',
  });
});
