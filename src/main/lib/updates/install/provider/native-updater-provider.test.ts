import { createHash } from 'node:crypto';
import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { InstallationInfo } from '#main/lib/updates/state/install-info.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { silentLogger } from '#shared/logger.ts';
import { AppProfileFacade } from '#shared/profile/app-profile.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { type AppUpdateState, AppUpdateStateType as Type } from '#shared/updates/update-state.ts';
import { openTestDatabase } from '#test/database.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { startServer } from '#test/http-servers.ts';
import type { UpdaterConfiguration } from '#shared/updates/updater-program.ts';
import type { UpdateCheckResult } from '../../state/check/update-checks.ts';
import type { UpdateDecision } from '../../state/check/update-decision.ts';
import { createFallbackPolicyState } from '../../state/install-info.ts';
import { AppUpdateStateService } from '../../state/update-state-service.ts';
import { resolveAutoCheckSchedulerStrategy } from './auto-check-scheduler.ts';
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

/** Makes the service prescribe a reinstallation. */
function prescribe(result: UpdateCheckResult, change: Partial<UpdateDecision>): UpdateCheckResult {
  if (result.kind !== 'decision') return result;
  return { ...result, decision: { ...result.decision, action: 'reinstall', ...change } };
}

/** Adds a complete installer to the offer. */
async function addInstaller(result: UpdateCheckResult): Promise<UpdateCheckResult> {
  const content = 'the installer';
  const port = await startServer((_request, response) => response.end(content));
  if (result.kind === 'decision') {
    const { resources } = result.decision.upgradeInfo as { resources: object[] };
    resources.push({
      resourceType: 'reinstall',
      url: `http://127.0.0.1:${port}/installer`,
      sha512: createHash('sha512').update(content).digest('hex'),
      size: content.length,
    });
  }
  return result;
}

/** Installs a version without files. */
function addVersion(root: string, version: string): void {
  const manifest = { version, releaseLine: 'x', platform: 'x', arch: 'x', files: [] };
  const record = { payload: JSON.stringify(manifest), signature: '' };
  mkdirSync(path.join(root, version), { recursive: true });
  writeFileSync(path.join(root, version, 'manifest.json'), JSON.stringify(record));
}

interface Options {
  /** Whether the user confirms restarts. */
  confirms?: boolean;
  platform?: string;
  /** False if only administrators can change the installation. */
  isWritable?: boolean;
}

/** Creates the provider of an installed copy of version 1.4.2. */
function createProvider({ confirms = true, platform = 'linux', isWritable = true }: Options = {}) {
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
  const appliedPlans: (string | undefined)[] = [];
  const events: string[] = [];
  const running = { version: '1.4.2' };
  const provider = new NativeUpdaterProvider({
    stateService,
    checks: {
      async check(appliedPlan) {
        appliedPlans.push(appliedPlan);
        return answers.shift()!;
      },
    },
    installation: {
      installRoot: root,
      resolveHelperBinaryPath: () => installation.resolveHelperBinaryPath(),
      canSilentUpdate: async () => isWritable,
    },
    profile,
    getRunningVersion: () => running.version,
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
    platform,
    async launchInstaller() {
      events.push('installer');
      return true;
    },
    spawnSupervisor({ configJson }) {
      const { mode, direct_install_version: version } = JSON.parse(
        configJson,
      ) as UpdaterConfiguration;
      events.push(`${mode} ${version}`);
      return true;
    },
  });
  const types = () => states.map(({ type }) => type);
  return {
    root,
    provider,
    states,
    types,
    answers,
    appliedPlans,
    events,
    stateService,
    running,
  };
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
  expect(provider.spawnQuitFinalize()).toBe(false);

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

test('an older offer replaces a version that is ready only if the publisher has withdrawn that one', async () => {
  const { provider, states, answers } = createProvider();
  const older = offer('1.5.0');
  answers.push(offer('1.6.0'), older, older);
  await provider.checkForUpdates({ explicit: false });
  const ready = (version: string) => ({ type: Type.Ready, update: { version } });
  await eventually(() => states.at(-1)).toMatchObject(ready('1.6.0'));
  expect(await provider.checkForUpdates({ explicit: true })).toBe(null);
  expect(states.at(-1)).toMatchObject(ready('1.6.0'));
  if (older.kind === 'decision') older.decision.upgradeInfo!.rollbackAction = 'install';
  await provider.checkForUpdates({ explicit: true });
  await eventually(() => states.at(-1)).toMatchObject(ready('1.5.0'));
});

test.each([
  ['linux', 'not started', true],
  ['darwin', 'not started', true],
  ['linux', 'started if nothing else can', false],
])(
  'on %s, a version withdrawn after its download is %s',
  async (platform, _what, isRunningWhole) => {
    const { root, provider, answers, types } = createProvider({ platform });
    const cfgFile = path.join(root, 'updater.cfg');
    const staged = platform === 'darwin' ? { stagedVersion: '1.5.0' } : { currentVersion: '1.5.0' };
    addVersion(root, '1.5.0');
    if (isRunningWhole) addVersion(root, '1.4.2');
    writeFileSync(cfgFile, JSON.stringify({ currentVersion: '1.4.2', ...staged, other: 1 }));
    const upgradeInfo = { version: '1.4.2' };
    const idle = prescribe(offer('1.4.2'), { action: 'idle', upgradeInfo });
    const withdrawn = { ...upgradeInfo, rollbackAction: 'install' };
    answers.push(idle, prescribe(idle, { action: 'idle', upgradeInfo: withdrawn }));
    await provider.checkForUpdates({ explicit: false });
    expect(types().at(-1)).toBe(Type.Ready);
    await provider.checkForUpdates({ explicit: false });
    expect(types().at(-1)).toBe(isRunningWhole ? Type.Idle : Type.Ready);
    const cfg: unknown = JSON.parse(readFileSync(cfgFile, 'utf8'));
    const currentVersion = isRunningWhole ? '1.4.2' : '1.5.0';
    expect(cfg).toEqual({ currentVersion, other: 1 });
  },
);

test('a failed installation is reported with its class, and can be tried again', async () => {
  const { root, provider, states, types, answers, events } = createProvider();
  writeFileSync(path.join(root, 'failure'), 'The package has a wrong signature');
  answers.push(offer('1.5.0'), offer('1.5.0'));
  await provider.checkForUpdates({ explicit: true });
  await eventually(() => types().at(-1)).toBe(Type.Error);
  expect(events).toEqual(['upgrade_flow_failure package_signature_failed']);
  expect(provider.hasInstallableArtifact()).toBe(false);

  writeFileSync(path.join(root, 'failure'), 'ENOSPC: no space left on device');
  await provider.checkForUpdates({ explicit: true });
  await eventually(() => events.length).toBe(2);
  expect(states.at(-1)).toMatchObject({ type: Type.Error, code: 'download_disk_full' });
});

test('a prescribed installer starts by itself only once, and the service learns when it is done', async () => {
  const { provider, answers, appliedPlans, events, states, running } = createProvider();
  const answer = prescribe(await addInstaller(offer('1.5.0')), {});
  answers.push(answer, answer, answer, answer);
  for (const explicit of [false, false, true]) await provider.checkForUpdates({ explicit });
  expect(events).toEqual(['installer', 'installer']);
  expect(states.at(-1)).toMatchObject({
    type: Type.ReinstallRequired,
    hasStartedInstaller: true,
    canRevealInstaller: true,
  });
  running.version = '1.5.0';
  await provider.init();
  await provider.checkForUpdates({ explicit: false });
  expect(appliedPlans).toEqual([undefined, undefined, undefined, '1.5.0']);
});

test('a reinstallation without an installer puts the named version in place, or asks the user', async () => {
  const { root, provider, answers, types, states } = createProvider();
  const { resources } = (offer('1.3.0') as { decision: UpdateDecision }).decision.upgradeInfo!;
  const change = { rollBackInstallVersion: '1.3.0', rollBackInstallResources: resources };
  answers.push(prescribe(offer('1.5.0'), change));
  await provider.checkForUpdates({ explicit: false });
  await eventually(() => types().at(-1)).toBe(Type.Ready);
  const configuration: unknown = JSON.parse(readFileSync(path.join(root, 'last.json'), 'utf8'));
  expect(configuration).toMatchObject({ direct_install_version: '1.3.0', is_rollback: true });

  const reinstallUrl = 'https://updates.example/';
  answers.push(prescribe(offer('1.5.0'), { rollBackInstallResources: [], reinstallUrl }));
  await provider.checkForUpdates({ explicit: false });
  expect(states.at(-1)).toMatchObject({ type: Type.ReinstallRequired, reinstallUrl });
});

test.each([
  ['EACCES: permission denied', true, ['install_failed', 'installer']],
  ['EACCES: permission denied', false, ['install_failed']],
  ['The package has a wrong signature', true, ['package_signature_failed']],
])('after "%s" (asked for: %s), it does %j', async (failure, explicit, expected) => {
  const { root, provider, answers, events, types } = createProvider();
  writeFileSync(path.join(root, 'failure'), failure);
  answers.push(await addInstaller(offer('1.5.0')));
  await provider.checkForUpdates({ explicit });
  const last = expected.length > 1 ? Type.ReinstallRequired : Type.Error;
  await eventually(() => types().at(-1)).toBe(last);
  expect(events.map((event) => event.replace('upgrade_flow_failure ', ''))).toEqual(expected);
});

test('where only administrators can change the installation, the user starts the installer', async () => {
  const { root, provider, answers, events, types } = createProvider({ isWritable: false });
  answers.push(await addInstaller(offer('1.5.0')), offer('1.6.0'), offer('1.5.0'));
  await provider.checkForUpdates({ explicit: true });
  expect([types().at(-1), events]).toEqual([Type.AvailableForDownload, []]);
  await provider.downloadUpdate();
  expect([types().at(-1), events]).toEqual([Type.ReinstallRequired, ['installer']]);
  await provider.checkForUpdates({ explicit: true });
  await provider.downloadUpdate();
  expect([types().at(-1), events.splice(0)]).toEqual([Type.ReinstallRequired, ['installer']]);

  // The administrator completes the installation.
  addVersion(root, '1.5.0');
  writeFileSync(path.join(root, 'updater.cfg'), JSON.stringify({ currentVersion: '1.5.0' }));
  await provider.checkForUpdates({ explicit: false });
  expect([types().at(-1), await provider.canActivateWithoutElevation()]).toEqual([
    Type.Ready,
    true,
  ]);
  await provider.installUpdate();
  expect(events).toEqual(['restart', 'committed']);
  expect(existsSync(path.join(root, 'last.json'))).toBe(false);
});

test('on macOS, a version on the disk is activated when the application quits', async () => {
  const { root, provider, answers, types, events } = createProvider({ platform: 'darwin' });
  answers.push(offer('1.5.0'));
  await provider.checkForUpdates({ explicit: false });
  await eventually(() => types().at(-1)).toBe(Type.Ready);
  expect(provider.spawnQuitFinalize()).toBe(false);
  writeFileSync(path.join(root, 'updater.cfg'), JSON.stringify({ stagedVersion: '1.5.0' }));
  expect(provider.spawnQuitFinalize()).toBe(true);
  expect(events).toEqual(['direct_install_finalize_staged_only 1.5.0', 'committed']);
});

test('automatic checks go on after a skipped one, and never come at once', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const hourMs = 60 * 60_000;
  let checks = 0;
  let timing: { maxIntervalSecs: number } | undefined;
  let isEnabled = true;
  const scheduler = resolveAutoCheckSchedulerStrategy(undefined).create({
    getTiming: () => timing,
    isAutoUpdateEnabled: () => isEnabled,
    check: async () => void (checks += 1),
    log: silentLogger,
  });
  scheduler.armFirst();
  vi.advanceTimersByTime(hourMs);
  expect(checks).toBe(1);
  isEnabled = false;
  vi.advanceTimersByTime(5 * hourMs);
  isEnabled = true;
  vi.advanceTimersByTime(5 * hourMs);
  expect(checks).toBe(2);
  // Node runs a timer with such a delay immediately.
  timing = { maxIntervalSecs: 400 * 24 * 3600 };
  scheduler.setServiceInterval(400 * 24 * hourMs);
  scheduler.armNextAutoPoll();
  vi.advanceTimersByTime(20 * 24 * hourMs);
  expect(checks).toBe(2);
});
