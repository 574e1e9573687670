import { expect, test } from 'vitest';
import { installTestIdentity, testIdentityScope } from '#test/identity.ts';
import {
  applyInstalledGate,
  parseVersion,
  reobserveInstalledEntry,
  SuiteGateEntry,
  type SuiteInstall,
} from './suite-gate.ts';

test('parses semantic versions only', () => {
  for (const text of ['', '01.2.3', '1.2', '1.2.3-01', '1.2.3-', `1.2.${2 ** 53}`, 'v1.2.3']) {
    expect(parseVersion(text)).toBeNull();
  }
  expect(parseVersion('1.20.0')).toEqual({ parts: [1, 20, 0], prerelease: false });
  expect(parseVersion('1.2.3-beta.1+build.5')).toEqual({ parts: [1, 2, 3], prerelease: true });
});

test('lets only one current suite serve dashboards', async () => {
  const signOut = installTestIdentity();
  const market: SuiteInstall = {
    source: 'market',
    marketPluginId: 'suite',
    installedVersion: '2.0.0',
    disabled: false,
  };
  const outdated = { ...market, installedVersion: '1.9.0' };
  const missing = { status: 'unavailable', reason: 'installed-suite-unavailable' };
  for (const [installs, state] of [
    [[market], { status: 'ready' }],
    [[{ ...market, installedVersion: '2.0.0-beta.1', marketPluginId: undefined }], 'outdated'],
    [[{ ...outdated, source: 'user' }], 'outdated'],
    [[market, market], missing],
    [[{ ...market, disabled: true }], missing],
    [[], missing],
  ] as [SuiteInstall[], object | 'outdated'][]) {
    const entry = new SuiteGateEntry(testIdentityScope());
    expect(applyInstalledGate(entry, installs, '2.0.0')).toBeUndefined();
    const expected =
      state === 'outdated' ? { status: 'unavailable', reason: 'local-suite-outdated' } : state;
    expect(entry.state).toEqual(expected);
  }

  const entry = new SuiteGateEntry(testIdentityScope());
  const upgrade = { installed: outdated, pluginId: 'suite' };
  expect(await reobserveInstalledEntry(entry, '2.0.0', async () => [outdated])).toEqual(upgrade);
  expect(entry.state).toEqual({ status: 'ready' });
  const changesIdentity = async (): Promise<SuiteInstall[]> => {
    signOut();
    return [];
  };
  expect(await reobserveInstalledEntry(entry, '2.0.0', changesIdentity)).toBeUndefined();
  expect(entry.state).toEqual({ status: 'ready' });
});
