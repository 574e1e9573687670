import { expect, test } from 'vitest';
import { Emitter } from '#shared/async/emitter.ts';
import { createTranslator } from '#shared/locale/translate.ts';
import { silentLogger } from '#shared/logger.ts';
import { AppUpdateStateType } from '#shared/updates/update-state.ts';
import { createFallbackPolicyState } from '../state/install-info.ts';
import { AppUpdateStateService } from '../state/update-state-service.ts';
import { AppUpdateService } from './app-update-service.ts';
import { HarmonyUpdateProvider } from './harmony-update-provider.ts';

type Status = 'clean' | 'dirty' | 'unknown';

/** Creates a service whose provider notes its installations. `answer` is the button that the user chooses. */
function createService({ drafts = 'clean' as Status, answer = 1, isPackaged = true } = {}) {
  const events: string[] = [];
  const channels: string[] = [];
  const locked = new Emitter();
  const facts = {
    isRestarting: false,
    hasArtifact: true,
    needsNoElevation: true,
    isBlocked: false,
  };
  const failures: Error[] = [];
  const service = new AppUpdateService({
    getPolicyState: async () => createFallbackPolicyState('none'),
    createProvider: () => ({
      init: async () => {},
      checkForUpdates: async () => null,
      downloadUpdate: async () => {},
      async installUpdate() {
        events.push('install');
        const failure = failures.pop();
        if (failure) throw failure;
        facts.isRestarting = true;
      },
      isUpdaterRestarting: () => facts.isRestarting,
      hasInstallableArtifact: () => facts.hasArtifact,
      canActivateWithoutElevation: async () => facts.needsNoElevation,
      deferCurrentUpdate: async () => {},
      revealInstallerPackage: async () => {},
    }),
    fetchReleaseNotes: async () => null,
    setMenuUpdate: (update) => events.push(`menu ${update?.version}`),
    preflightCloudDrafts: async () => ({
      status: drafts,
      release: () => void events.push('release'),
    }),
    isAutomaticUpdateBlocked: () => facts.isBlocked,
    isAutoUpdateEnabled: () => true,
    isPackaged,
    platform: 'linux',
    dialogs: {
      message: async () => {
        events.push('question');
        return answer;
      },
    },
    onScreenLocked: locked.on,
    ipc: {
      handle: (channel) => {
        channels.push(channel);
        return () => {};
      },
    },
    t: createTranslator('en'),
    appendDiagnostic() {},
    log: silentLogger,
  });
  return { service, events, channels, locked, facts, failures };
}

test.each([
  ['clean', 'manual', 1, ['install']],
  ['dirty', 'manual', 0, ['question', 'install']],
  ['unknown', 'manual', 1, ['question', 'release']],
  ['dirty', 'automatic', 0, ['release']],
] as const)(
  'with %s drafts, a %s installation does %4$j',
  async (drafts, mode, answer, expected) => {
    const { service, events } = createService({ drafts, answer });
    await service.installUpdate(mode);
    expect(events).toEqual(expected);
  },
);

test('a failed installation releases the drafts and reaches the caller', async () => {
  const { service, events, failures } = createService();
  failures.push(new Error('disk full'));
  await expect(service.installUpdate()).rejects.toThrow('disk full');
  expect(events).toEqual(['install', 'release']);
});

test('a locked screen restarts into a ready update only if that disturbs nobody', async () => {
  const { service, events, locked, facts } = createService();
  let isIdle = true;
  const stop = service.setupIdleAutoRestart(() => isIdle);
  const lock = async () => {
    locked.emit();
    await new Promise(setImmediate);
    return events.splice(0);
  };
  expect(await lock()).toEqual([]);
  service.updateStateService.setReady({ version: '1.5.0-87' });
  expect(events.splice(0)).toEqual(['menu 1.5.0']);
  for (const [fact, value] of [
    ['isBlocked', true],
    ['hasArtifact', false],
    ['needsNoElevation', false],
  ] as const) {
    facts[fact] = value;
    expect(await lock()).toEqual([]);
    facts[fact] = !value;
  }
  isIdle = false;
  expect(await lock()).toEqual([]);
  isIdle = true;
  expect(await lock()).toEqual(['install']);
  expect(await lock()).toEqual([]);
  stop();
});

test('the menu and the snapshot follow the state', async () => {
  const { service, events, channels } = createService();
  const states = service.updateStateService;
  states.setCheckingForUpdates();
  states.setRestarting();
  states.setAvailableForDownload({ version: '1.5.0' });
  states.setError(new Error('cut off'));
  states.setIdle({ notAvailableVersion: '1.4.2' });
  expect(events).toEqual(['menu 1.5.0', 'menu undefined']);
  expect(await service.getAppUpdateSnapshot()).toMatchObject({
    stateType: AppUpdateStateType.Idle,
    latestVersion: '1.4.2',
    downloadedVersion: null,
    canCheckForUpdates: false,
  });
  service.registerDebugHandlers();
  const unpackaged = createService({ isPackaged: false });
  unpackaged.service.registerDebugHandlers();
  const restart = 'app-update:debug-simulate-install-restart';
  expect([channels, unpackaged.channels].map((all) => all.includes(restart))).toEqual([
    false,
    true,
  ]);
});

test.each([
  ['{"version":"1.5.0"}', AppUpdateStateType.AvailableForDownload],
  ['null', AppUpdateStateType.Idle],
  ['oops', AppUpdateStateType.CheckUnavailable],
  [undefined, AppUpdateStateType.CheckUnavailable],
])('on HarmonyOS, the answer %s of the store leads to the state "%s"', async (answer, expected) => {
  const stateService = new AppUpdateStateService({
    getPolicyState: async () => createFallbackPolicyState('none'),
    getWindows: () => [],
  });
  const provider = new HarmonyUpdateProvider({
    stateService,
    log: silentLogger,
    callFunction(_name, callback) {
      if (answer === undefined) throw new Error('no host');
      callback(answer);
    },
  });
  await provider.checkForUpdates({ explicit: true });
  expect(stateService.state.type).toBe(expected);
});
