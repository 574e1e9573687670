import { expect, it } from 'vitest';
import type { OpenPlatformApp } from '#shared/apps/open-platform.ts';
import { assertRuntimeCompatibility } from '../packages/lifecycle/compatibility.ts';
import {
  compareAppVersions,
  decideOpenPlatformInstallation,
  openPlatformInstallationError,
} from './install-decision.ts';

const id = 'com.example.list';
const manifest = {
  manifestVersion: 4,
  type: 'nuvikwork-app',
  id,
  version: '1.1.0',
  runtime: { minVersion: '1.0.0' },
};
const sha256 = 'a'.repeat(64);

function describe(change: object = {}, manifestAppId = id): OpenPlatformApp {
  const app = { app_id: 'list', name: 'List', description: '', publisher: '' };
  return {
    app: { ...app, manifest_app_id: manifestAppId },
    launch: {
      mode: 'package',
      manifest: JSON.stringify({ ...manifest, ...change }),
      package_version: '1.1.0',
      package_sha256: sha256,
    },
  };
}

const origin = 'https://open.example';
const installationSource = { provider: 'open-platform', appId: 'list', origin };
const installed = { version: '1.0.0', archiveSha256: 'b'.repeat(64), installationSource };
const blocked = (reason: string, availableAction?: string) => ({
  action: 'blocked',
  reason,
  ...(availableAction && { availableAction }),
});

it.each([
  ['nothing', describe(), undefined, { action: 'install' }],
  ['an older version', describe(), installed, { action: 'update' }],
  ['a newer version', describe(), { ...installed, version: '1.1.0+2' }, { action: 'replace' }],
  [
    'the same package',
    describe(),
    { ...installed, archiveSha256: sha256 },
    { action: 'none', reason: 'already_installed' },
  ],
  [
    'a package from a file',
    describe(),
    { ...installed, installationSource: undefined },
    blocked('installation_source_conflict'),
  ],
  [
    'another application of the platform',
    describe(),
    { ...installed, installationSource: { ...installationSource, appId: 'other' } },
    blocked('installation_source_conflict'),
  ],
  [
    'nothing, for another id',
    describe({}, 'com.example.b'),
    undefined,
    blocked('identity_mismatch', 'install'),
  ],
  [
    'nothing, for a later runtime',
    describe({ runtime: { minVersion: '9.0.0' } }),
    undefined,
    blocked('RUNTIME_VERSION_UNSUPPORTED', 'install'),
  ],
])('decides what to do where %s is installed', (_what, detail, state, decision) => {
  const options = { origin, canReplace: true };
  const host = { assertRuntimeCompatibility };
  const known = state as typeof installed;
  expect(decideOpenPlatformInstallation(detail, known, options, host)).toEqual(decision);
});

it('waits for the host of applications', () => {
  const options = { origin, canReplace: true };
  expect(decideOpenPlatformInstallation(describe(), undefined, options, undefined)).toEqual(
    blocked('host_not_ready', 'install'),
  );
});

it('refuses metadata that contradicts itself', () => {
  const decide = (change: object) => () =>
    decideOpenPlatformInstallation(describe(change), undefined, { origin, canReplace: true }, {});
  expect(decide({ version: '1.2.0' })).toThrow('invalid-metadata');
  expect(decide({ manifestVersion: 9 })).toThrow('manifest-unsupported');
  const cause = new Error('outer', { cause: new Error('inner') });
  expect(openPlatformInstallationError(cause)).toBe('installation_failed');
});

it('orders versions', () => {
  const ordered = [
    '1.0.0-alpha',
    '1.0.0-alpha.1',
    '1.0.0-alpha.beta',
    '1.0.0-beta.2',
    '1.0.0-beta.11',
    '1.0.0',
  ];
  expect(ordered.toReversed().toSorted(compareAppVersions)).toEqual(ordered);
  expect(compareAppVersions('1.0.0+build', '1.0.0')).toBe(0);
  for (const version of ['01.0.0', '1.0.0-01']) {
    expect(() => compareAppVersions(version, '1.0.0')).toThrow('invalid-version');
  }
});
