import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { buildValues, type BuildValues } from '#shared/build-values.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { resolveChannelConstants } from './channel-constants.ts';
import {
  getStartCommand,
  getWindowsInstallRootDir,
  type Installation,
  readPackagedUpgradeVersion,
  readWindowsRunningVersion,
} from './install-layout.ts';

test.each<[Partial<BuildValues>, string, object]>([
  [
    {},
    'linux',
    { APP_ID: 'com.nuvik.work.cn', MCP_ADAPTOR_PORT: 54_365, SECURITY_FACTOR_APPKEY: '' },
  ],
  [
    { channel: 'canary' },
    'win32',
    {
      APP_ID: 'com.nuvik.work.cn.canary',
      MCP_ADAPTOR_PORT: 54_366,
      VADAVOR_MCP_ADAPTOR_PORT: 54_368,
    },
  ],
  [
    { channel: 'dev', product: 'nuvikwork', appIdBase: ' com.acme ' },
    'darwin',
    { APP_ID: 'com.acme.mac.dev', MCP_ADAPTOR_PORT: 54_345 },
  ],
  [{ appIdBase: 'com.acme' }, 'openharmony', { APP_ID: 'com.acme.hmos' }],
])('derives the ids and ports of the build %j on %s', (build, platform, expected) => {
  expect(resolveChannelConstants({ ...buildValues, ...build }, platform)).toMatchObject(expected);
});

function installOnWindows(): { root: string; installation: Installation } {
  const root = temporaryDirectory();
  const appPath = path.join(root, '1.4.2-87');
  mkdirSync(appPath);
  writeFileSync(path.join(root, 'Updater.exe'), '');
  const executable = path.join(appPath, 'app.exe');
  return { root, installation: { isPackaged: true, platform: 'win32', executable, appPath } };
}

test('finds the install root and the version of a packaged Windows copy only', () => {
  const { root, installation } = installOnWindows();
  expect(getWindowsInstallRootDir(installation)).toBe(root);
  expect(readWindowsRunningVersion(installation)).toBe('1.4.2-87');

  for (const change of [
    { isPackaged: false },
    { platform: 'linux' },
    { executable: path.join(root, 'app.exe') },
  ]) {
    const other = { ...installation, ...change };
    expect(getWindowsInstallRootDir(other)).toBe(path.dirname(other.executable));
    expect(readWindowsRunningVersion(other)).toBeUndefined();
  }
});

test('starts a packaged copy with the launcher, which outlives the version', () => {
  const { root, installation } = installOnWindows();
  const script = path.join(installation.appPath, 'scripts/run.mjs');
  expect(getStartCommand(installation)).toEqual([installation.executable, script]);
  writeFileSync(path.join(root, 'Launcher.exe'), '');
  expect(getStartCommand(installation)).toEqual([path.join(root, 'Launcher.exe')]);
  expect(getStartCommand({ ...installation, isPackaged: false })).toHaveLength(2);
  writeFileSync(path.join(root, 'nuvikwork'), '');
  const onLinux = { ...installation, platform: 'linux' };
  expect(getStartCommand(onLinux)).toEqual([path.join(root, 'nuvikwork')]);
});

test.each([
  ['{"devizovevUpgradeVersion":"1.5.0-3"}', true, '1.5.0-3'],
  ['{"devizovevUpgradeVersion":"1.5.0-3"}', false, undefined],
  ['{"devizovevUpgradeVersion":"1.4"}', true, undefined],
  ['{', true, undefined],
])(
  'the package metadata %s (packaged: %s) gives the version %s',
  (content, isPackaged, version) => {
    const { installation } = installOnWindows();
    writeFileSync(path.join(installation.appPath, 'package.json'), content);
    expect(readPackagedUpgradeVersion({ ...installation, isPackaged })).toBe(version);
  },
);
