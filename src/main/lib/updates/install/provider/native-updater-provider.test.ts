import { chmodSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { InstallationInfo } from '#main/lib/updates/state/install-info.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { silentLogger } from '#shared/logger.ts';
import { AppProfileFacade } from '#shared/profile/app-profile.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { type AppUpdateState, AppUpdateStateType as Type } from '#shared/updates/update-state.ts';
import { openTestDatabase } from '#test/database.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import type { UpdateCheckResult } from '../../state/check/update-checks.ts';
import { createFallbackPolicyState } from '../../state/install-info.ts';
import { AppUpdateStateService } from '../../state/update-state-service.ts';
import { NativeUpdaterProvider } from './native-updater-provider.ts';

/** Stands in for the updater: it installs an empty version, or fails as the file "failure" says. */
const updaterProgram = `#!${process.execPath}
const { existsSync, mkdirSync, readFileSync, writeFileSync } = require('node:fs');
const configuration = JSON.parse(process.argv[2]);
const root = configuration.install_root;
const version = configuration.direct_install_version;
const report = (value) => console.log(JSON.stringify(value));
writeFileSync(root + '/last.json', process.argv[2]);
if (existsSync(root + '/failure')) {
  report({ type: 'failed', message: readFileSync(root + '/failure', 'utf8') });
  process.exit(1);
}
report({ type: 'progress', phase: 'delta', transferred: 5, total: 10 });
report({ type: 'fallback', reason: 'test' });
report({ type: 'progress', phase: 'full', transferred: 10, total: 100 });
report({ type: 'progress', phase: 'installing', transferred: 100, total: 100 });
mkdirSync(root + '/' + version, { recursive: true });
const { release_line: releaseLine } = configuration;
const manifest = { version, releaseLine, platform: process.platform, arch: process.arch, files: [] };
writeFileSync(root + '/' + version + '/manifest.json',
  JSON.stringify({ payload: JSON.stringify(manifest), signature: '' }));
const cfg = JSON.parse(readFileSync(root + '/updater.cfg', 'utf8'));
writeFileSync(root + '/updater.cfg', JSON.stringify({ ...cfg, currentVersion: version }));
report({ type: 'installed', version });
`;

function offer(version: string): UpdateCheckResult {
  const full = {
    resourceType: 'full',
    url: 'https://updates.example/full',
    sha512: 'a'.repeat(128),
    size: 100,
  };
  const delta = { ...full, resourceType: 'delta', size: 10, targetVersion: '1.4.2' };
  return {
    kind: 'decision',
    sourceId: 'clientupgrade',
    plan: { planRevision: version, silenceDays: 3 },
    decision: {
      action: 'upgrade',
      resultCode: 'ok',
      resultMessage: undefined,
      upgradeInfo: { version, resources: [full, delta] },
      nextReqIntervalMs: undefined,
      forceUpgrade: false,
      silent: false,
      showTips: true,
    },
  };
}

/** Creates the provider of an installed copy of version 1.4.2. The user confirms restarts if `confirms` is true. */
function createProvider({ confirms = true } = {}) {
  openTestDatabase();
  const root = temporaryDirectory();
  const appPath = path.join(root, '1.4.2');
  mkdirSync(appPath);
  writeFileSync(path.join(root, 'updater.cfg'), JSON.stringify({ currentVersion: '1.4.2' }));
  writeFileSync(path.join(appPath, 'updater'), updaterProgram);
  chmodSync(path.join(appPath, 'updater'), 0o755);
  const installation = new InstallationInfo({
    installation: {
      isPackaged: true,
      platform: 'linux',
      executable: path.join(appPath, 'node'),
      appPath,
    },
    environment: {},
    runProgram: () => Promise.reject(new Error('not used')),
    getAppDataPath: () => '',
    getApplicationVersion: () => '1.4.2',
    getReleaseVersion: () => '1.4.2',
    isAutoUpdateEnabled: () => true,
    appendDiagnostic() {},
    log: silentLogger,
  });
  const states: AppUpdateState[] = [];
  const stateService = new AppUpdateStateService({
    getPolicyState: async () => createFallbackPolicyState('none'),
    getWindows: () => [],
  });
  stateService.onStateChange((state) => states.push(state));
  const profile = new AppProfileFacade();
  profile.bootstrap(profileDefinition);
  const answers: UpdateCheckResult[] = [];
  const events: string[] = [];
  const provider = new NativeUpdaterProvider({
    stateService,
    checks: { check: async () => answers.shift()! },
    installation,
    profile,
    getRunningVersion: () => '1.4.2',
    getAuthContext: () => ({ accountId: 'alex', orgId: null }) as never,
    onSignedIn: new Emitter().on,
    isPackaged: true,
    isOverseas: false,
    isAutoUpdateEnabled: () => true,
    runGuarded: (operation) => operation(),
    restart: async (onCertain) => {
      events.push('restart');
      if (confirms) onCertain();
    },
    onRestartCommitted: () => events.push('committed'),
    directory: path.join(root, 'data'),
    logsDirectory: root,
    fetch,
    track: ({ event_type, error_code }) =>
      events.push(`${String(event_type)} ${String(error_code)}`),
    log: silentLogger,
    platform: 'linux',
  });
  const types = () => states.map(({ type }) => type);
  return { root, provider, states, types, answers, events, stateService };
}

test('downloads an offered update in the background, and restarts into it', async () => {
  const { root, provider, states, types, answers, events } = createProvider();
  await provider.init();
  answers.push(offer('1.5.0'));
  expect(await provider.checkForUpdates({ explicit: false })).toMatchObject({ version: '1.5.0' });
  await eventually(() => types().at(-1)).toBe(Type.Ready);
  expect(new Set(types())).toEqual(
    new Set([Type.CheckingForUpdates, Type.AvailableForDownload, Type.Downloading, Type.Ready]),
  );
  const percentages = states.flatMap((state) =>
    state.type === Type.Downloading && state.progress ? [state.progress.percent] : [],
  );
  expect(percentages).toEqual(percentages.toSorted((a, b) => a - b));
  expect(JSON.parse(readFileSync(path.join(root, 'last.json'), 'utf8'))).toMatchObject({
    mode: 'direct_install_delta',
    delta_from_version: '1.4.2',
    install_root: root,
  });
  expect(provider.hasInstallableArtifact()).toBe(true);

  await provider.installUpdate();
  expect(events).toEqual(['restart', 'committed']);
  expect(provider.isUpdaterRestarting()).toBe(true);
  expect(states.at(-1)).toMatchObject({ type: Type.Restarting, update: { version: '1.5.0' } });
});

test('an update that is ready survives failed checks, "Later" and a cancelled restart', async () => {
  const { provider, states, types, answers, stateService } = createProvider({ confirms: false });
  answers.push(offer('1.5.0'));
  await provider.checkForUpdates({ explicit: true });
  await eventually(() => types().at(-1)).toBe(Type.Ready);
  answers.push({ kind: 'unavailable', sourceId: '', code: 'service_unavailable', message: '' });
  expect(await provider.checkForUpdates({ explicit: true })).toBe(null);
  expect(types().slice(-2)).toEqual([Type.CheckUnavailable, Type.Ready]);
  await provider.deferCurrentUpdate();
  answers.push(offer('1.5.0'));
  expect(await provider.checkForUpdates({ explicit: false })).toBe(null);
  expect(states.at(-1)).toMatchObject({ update: { version: '1.5.0', showTips: false } });
  await provider.installUpdate();
  expect(provider.isUpdaterRestarting()).toBe(false);
  expect(stateService.state.type).toBe(Type.Ready);
});

test('a failed installation is reported with its class, and can be tried again', async () => {
  const { root, provider, types, answers, events } = createProvider();
  writeFileSync(path.join(root, 'failure'), 'The package has a wrong signature');
  answers.push(offer('1.5.0'), offer('1.5.0'));
  await provider.checkForUpdates({ explicit: true });
  await eventually(() => types().at(-1)).toBe(Type.Error);
  expect(events).toEqual(['upgrade_flow_failure package_signature_failed']);
  expect(provider.hasInstallableArtifact()).toBe(false);

  writeFileSync(path.join(root, 'failure'), 'ENOSPC: no space left on device');
  await provider.checkForUpdates({ explicit: true });
  await eventually(() => events.length).toBe(2);
  expect(types().at(-1)).toBe(Type.Error);
});
