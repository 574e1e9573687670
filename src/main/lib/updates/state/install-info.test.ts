import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import type { RunProgram } from '#main/lib/system/run-program.ts';
import { silentLogger } from '#shared/logger.ts';
import { AppUpdateStateType } from '#shared/updates/update-state.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { getPolicyDiagnostic, type InstallationDeps, InstallationInfo } from './install-info.ts';
import { resolveWindowsInstallType } from './install-type.ts';
import { AppUpdateStateService } from './update-state-service.ts';
import { enqueueCfgWrite, readUpdaterCfg } from './updater-cfg.ts';

/** Creates an install root with one version. `registry` maps a root to the output of `reg query`. */
function install(
  platform: string,
  cfg: object | undefined,
  {
    registry = {},
    ...deps
  }: Partial<InstallationDeps> & { registry?: Record<string, string> } = {},
) {
  const root = temporaryDirectory();
  const appPath = path.join(root, '1.4.2');
  const executable = path.join(appPath, platform === 'win32' ? 'App.exe' : 'app');
  mkdirSync(appPath);
  writeFileSync(path.join(root, 'Launcher.exe'), '');
  if (cfg) writeFileSync(path.join(root, 'updater.cfg'), JSON.stringify(cfg));
  const runProgram: RunProgram = async (_file, [, key = '']) => {
    const stdout = registry[key.split('\\')[0] ?? ''] ?? '';
    return { exitCode: stdout ? 0 : 1, stdout, stderr: '', timedOut: false, truncated: false };
  };
  const info = new InstallationInfo({
    installation: { isPackaged: true, platform, executable, appPath },
    environment: {},
    runProgram,
    getAppDataPath: () => '/data',
    getApplicationVersion: () => '1.4.2',
    getReleaseVersion: () => '1.4.2-87',
    isAutoUpdateEnabled: () => true,
    appendDiagnostic() {},
    log: silentLogger,
    ...deps,
  });
  return { root, appPath, info };
}

test('the marker decides on the install type, unless it belongs to another installation', async () => {
  const registry = {
    HKEY_CURRENT_USER: '\r\n    InstallType    REG_SZ    User\r\n',
  };
  for (const [installLocation, expected] of [
    [undefined, 'system'],
    ['C:\\Elsewhere', 'user'],
  ]) {
    const { root, info } = install('win32', undefined, { registry });
    mkdirSync(path.join(root, 'resources'));
    const marker = JSON.stringify({ installType: 'system', installLocation });
    writeFileSync(path.join(root, 'resources/install-type.json'), marker);
    expect(await info.getInstallType()).toBe(expected);
  }
});

const here = { installLocation: 'c:/apps/product/' };
const elsewhere = { installLocation: 'D:\\Old' };
test.each([
  [
    'both roots name this directory',
    { ...here, type: 'user' },
    { ...here, type: 'system' },
    'x',
    'user',
  ],
  ['only one does', { ...elsewhere, type: 'user' }, { ...here, type: 'system' }, 'user', 'system'],
  ['none does', { ...elsewhere, type: 'user' }, null, 'system', 'system'],
  ['the path says nothing', null, { ...elsewhere, type: 'system' }, 'portable', 'system'],
  ['nothing is known', null, null, 'portable', 'portable'],
])('the registry is asked if there is no marker: %s', (_case, hkcu, hklm, pathHint, expected) => {
  const currentInstallDir = 'C:\\Apps\\Product';
  const sources = { markerType: null, hkcu, hklm, currentInstallDir, pathHint };
  expect(resolveWindowsInstallType(sources)).toBe(expected);
});

test.each([
  ['win32', undefined, { effective: 'website', cfgUnavailable: true }],
  ['win32', { buildChannel: 'Website', installerChannel: 'Partner-7' }, { effective: 'partner_7' }],
  ['win32', { buildChannel: 'oem', installerChannel: 'partner' }, { effective: 'oem' }],
  ['linux', { buildChannel: 'oem' }, { effective: 'website', cfgUnavailable: false }],
])('the distribution channel on %s with %j is %j', (platform, cfg, expected) => {
  expect(install(platform, cfg).info.readDistributionChannels()).toMatchObject(expected);
});

test('a policy that cannot be read forbids updates, and every window follows the state', async () => {
  const { info, appPath } = install(
    'linux',
    {},
    {
      getAppDataPath: () => {
        throw new Error('no home');
      },
    },
  );
  const sent: unknown[] = [];
  const page = { send: (channel: string, state: object) => sent.push([channel, state]) };
  const results = [() => info.getUpdatePolicyState(), () => Promise.reject(new Error('broken'))];
  const service = new AppUpdateStateService({
    getPolicyState: async () => results.shift()!(),
    getWindows: () => [{ isClosed: false, page }] as never,
  });
  expect(getPolicyDiagnostic(await service.refreshPolicyState())).toEqual({
    currentVersion: '1.4.2-87',
    installType: 'user',
    distributionChannel: 'website',
    autoUpdateEnabled: true,
    storeManaged: false,
  });
  expect(service.state.policy).toMatchObject({
    installInfo: { installPath: path.join(appPath, 'app'), pathErrors: { appDataPath: 'no home' } },
    updateStrategy: { canSilentUpdate: true },
  });
  service.setReady({ version: '1.5.0', mandatory: true });
  await service.refreshPolicyState();
  expect(service.state).toMatchObject({
    type: AppUpdateStateType.Ready,
    policy: { autoUpdateEnabled: false, installInfo: { error: 'broken' } },
  });
  expect(sent).toMatchObject([
    ['app-update:state-changed', { type: AppUpdateStateType.Ready, update: { version: '1.5.0' } }],
  ]);
});

test('changes to updater.cfg do not interleave, and keep unknown keys', async () => {
  const { root } = install('linux', { custom: 1, installingVersions: ['1.0.0', 'x'] });
  const add = (version: string) =>
    enqueueCfgWrite(root, (cfg) => ({
      ...cfg,
      installingVersions: [...(cfg.installingVersions ?? []), version],
    }));
  expect(await Promise.all(['1.1.0', '1.2.0', '1.3.0'].map(add))).toEqual([true, true, true]);
  const installingVersions = ['1.0.0', '1.1.0', '1.2.0', '1.3.0'];
  expect(readUpdaterCfg(root)).toEqual({ custom: 1, installingVersions });

  const unreadable = temporaryDirectory();
  mkdirSync(path.join(unreadable, 'updater.cfg'));
  expect(await enqueueCfgWrite(unreadable, (cfg) => cfg)).toBe(false);
});

test('finds the updater, and the program to start in another version', () => {
  const { root, appPath, info } = install('win32', {});
  expect(info.resolveHelperBinaryPath()).toBeNull();
  writeFileSync(path.join(root, 'Updater.exe'), '');
  expect(info.resolveHelperBinaryPath()).toBe(path.join(root, 'Updater.exe'));
  expect(info.findMainExecutableInVersionDir(path.join(root, '9.9.9'))).toBeNull();
  for (const name of ['Updater.exe', 'Renamed.exe']) writeFileSync(path.join(appPath, name), '');
  expect(info.findMainExecutableInVersionDir(appPath)).toBe(path.join(appPath, 'Renamed.exe'));
});
