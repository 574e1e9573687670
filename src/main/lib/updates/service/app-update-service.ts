import * as z from 'zod';
import type { DesktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import type { Dialogs, Listen, ShellWindow } from '#platform/shell/api.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { APP_UPDATE_IPC } from '#shared/desktop-api/channels.ts';
import { errorMessage } from '#shared/errors.ts';
import type { Translator } from '#shared/locale/translate.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { parseVersion } from '#shared/profile/release-version.ts';
import type { ReleaseNotes } from '#shared/updates/update-query.ts';
import {
  type AppUpdateState,
  AppUpdateStateType,
  getStateUpdate,
  type UpdateOffer,
  type UpdatePolicyState,
} from '#shared/updates/update-state.ts';
import { getPolicyDiagnostic } from '../state/install-info.ts';
import type { UpdateProvider } from '../state/update-provider.ts';
import { AppUpdateStateService } from '../state/update-state-service.ts';

interface Deps {
  getPolicyState: () => Promise<UpdatePolicyState>;
  createProvider: (states: AppUpdateStateService) => UpdateProvider;
  fetchReleaseNotes: (version: string) => Promise<ReleaseNotes | null>;
  /** Shows the update in the application's menu, or removes it from there. */
  setMenuUpdate: (update: { version: string; onClick: () => void } | undefined) => void;
  /** Says whether cloud drafts are not saved, and keeps them from changing until released. */
  preflightCloudDrafts: () => Promise<{
    status: 'clean' | 'dirty' | 'unknown';
    release: () => void;
  }>;
  /** Returns true while a migration of the user's data needs the current version. */
  isAutomaticUpdateBlocked: () => boolean;
  isAutoUpdateEnabled: () => boolean;
  isPackaged: boolean;
  platform: string;
  dialogs: Pick<Dialogs, 'message'>;
  onScreenLocked: Listen;
  ipc: Pick<DesktopApiIpc, 'handle'>;
  t: Translator;
  appendDiagnostic: (event: string, details?: object) => void;
  log: CategoryLogger;
}

type IsIdle = () => boolean | Promise<boolean>;
type Windows = () => Iterable<ShellWindow>;

const noArguments = z.tuple([]);
const simulatedVersion = '99.0.0';
const simulatedRestartMs = 3000;

/** Answers pages and the menu about updates, and restarts into them when that disturbs nobody. */
export class AppUpdateService {
  readonly updateStateService: AppUpdateStateService;
  readonly nativeProvider: UpdateProvider;
  readonly #deps: Deps;
  #getWindows: Windows = () => [];

  constructor(deps: Deps) {
    this.#deps = deps;
    deps.appendDiagnostic('appUpdate.service.constructor.start');
    this.updateStateService = new AppUpdateStateService({
      getPolicyState: deps.getPolicyState,
      getWindows: () => this.#getWindows(),
    });
    this.nativeProvider = deps.createProvider(this.updateStateService);
    this.updateStateService.onStateChange((state) => this.#syncMenuUpdateState(state));
    deps.appendDiagnostic('appUpdate.service.constructor.complete');
  }

  /** Makes the service ready and starts the automatic checks. */
  async init(getWindows: Windows): Promise<void> {
    const { isPackaged, appendDiagnostic, log } = this.#deps;
    appendDiagnostic('appUpdate.service.init.start', { isPackaged });
    this.#getWindows = getWindows;
    this.registerIpcHandlers();
    const policy = await this.updateStateService.refreshPolicyState();
    log.info('[AutoUpdater] Update policy', getPolicyDiagnostic(policy));
    appendDiagnostic('appUpdate.service.init.beforeProviderInit', this.#describe());
    await this.nativeProvider.init();
  }

  registerIpcHandlers(): void {
    const { ipc, log } = this.#deps;
    const { nativeProvider: provider } = this;
    ipc.handle(
      APP_UPDATE_IPC.CHECK,
      z.union([noArguments, z.tuple([z.boolean().optional()])]),
      (_from, force) => {
        log.info('[AutoUpdater] IPC check requested', { force: force === true });
        return this.checkForUpdates(force === true);
      },
    );
    ipc.handle(APP_UPDATE_IPC.MENU_STYLE_CHECK, noArguments, () =>
      this.runMenuStyleUpdateCheck('ipc'),
    );
    ipc.handle(APP_UPDATE_IPC.DOWNLOAD, noArguments, () => provider.downloadUpdate());
    ipc.handle(APP_UPDATE_IPC.INSTALL, noArguments, () => this.installUpdate());
    ipc.handle(APP_UPDATE_IPC.DEFER, noArguments, () => provider.deferCurrentUpdate());
    ipc.handle(APP_UPDATE_IPC.REVEAL_INSTALLER, noArguments, () =>
      provider.revealInstallerPackage(),
    );
    ipc.handle(APP_UPDATE_IPC.GET_POLICY_STATE, noArguments, () => this.getPolicyState());
    ipc.handle(APP_UPDATE_IPC.GET_SERVICE_STATE, noArguments, () => this.getServiceState());
  }

  registerDebugHandlers(): void {
    const { ipc, isPackaged, fetchReleaseNotes } = this.#deps;
    const states = this.updateStateService;
    ipc.handle(
      APP_UPDATE_IPC.DEBUG_FETCH_RELEASE_NOTES,
      z.union([noArguments, z.tuple([z.string().optional()])]),
      (_from, version) =>
        fetchReleaseNotes(
          version || getStateUpdate(states.state)?.version || states.state.policy.currentVersion,
        ),
    );
    ipc.handle(
      APP_UPDATE_IPC.DEBUG_SIMULATE_UPDATE,
      z.union([noArguments, z.tuple([z.object({ version: z.string().optional() }).optional()])]),
      (_from, update) => states.setReady({ version: update?.version || simulatedVersion }),
    );
    if (isPackaged) return;
    ipc.handle(APP_UPDATE_IPC.DEBUG_SIMULATE_INSTALL_RESTART, noArguments, () => {
      states.setRestarting(getStateUpdate(states.state) ?? { version: simulatedVersion });
      setTimeout(() => states.setIdle(), simulatedRestartMs).unref();
    });
  }

  checkForUpdates(force: boolean): Promise<UpdateOffer | null> {
    return this.nativeProvider.checkForUpdates({ explicit: force });
  }

  /** Checks because the user asked for it, so the outcome is shown in any case. */
  runMenuStyleUpdateCheck(source: 'menu' | 'ipc'): Promise<UpdateOffer | null> {
    this.#deps.log.info('[AutoUpdater] Menu-style check requested', { source });
    return this.nativeProvider.checkForUpdates({ explicit: true });
  }

  /** Restarts into the update. An automatic restart asks nothing, and gives way to unsaved drafts. */
  async installUpdate(mode: 'manual' | 'automatic' = 'manual'): Promise<void> {
    const preflight = await this.#deps.preflightCloudDrafts();
    let isRestarting = false;
    try {
      if (preflight.status !== 'clean') {
        if (mode === 'automatic' || !(await this.#confirmDiscard(preflight.status))) return;
      }
      await this.nativeProvider.installUpdate();
      isRestarting = this.nativeProvider.isUpdaterRestarting();
    } finally {
      // The drafts must not change any more once the restart has begun.
      if (!isRestarting) preflight.release();
    }
  }

  async getPolicyState(): Promise<UpdatePolicyState> {
    const { appendDiagnostic } = this.#deps;
    appendDiagnostic('appUpdate.service.getPolicyState.start');
    const policy = await this.updateStateService.refreshPolicyState();
    appendDiagnostic('appUpdate.service.getPolicyState.complete', this.#describe());
    return policy;
  }

  getServiceState(): AppUpdateState {
    return this.updateStateService.state;
  }

  /** Describes the updater in one object, for diagnostics. */
  async getAppUpdateSnapshot() {
    const { isPackaged, platform } = this.#deps;
    const policy = await this.getPolicyState();
    const { state } = this.updateStateService;
    const { type } = state;
    const notAvailable = type === AppUpdateStateType.Idle ? state.notAvailable?.version : undefined;
    const versionIn = (expected: AppUpdateState['type']) =>
      type === expected ? (getStateUpdate(state)?.version ?? null) : null;
    return {
      currentVersion: policy.currentVersion,
      isPackaged,
      platform,
      policy,
      state,
      stateType: type,
      installType: policy.installInfo,
      updateStrategy: policy.updateStrategy,
      canCheckForUpdates: policy.autoUpdateEnabled && isPackaged,
      isDownloading: type === AppUpdateStateType.Downloading,
      downloadingVersion: versionIn(AppUpdateStateType.Downloading),
      downloadedVersion: versionIn(AppUpdateStateType.Ready),
      latestVersion: getStateUpdate(state)?.version ?? notAvailable ?? null,
      lastProgressInfo: type === AppUpdateStateType.Downloading ? (state.progress ?? null) : null,
      isUpdaterRestarting: type === AppUpdateStateType.Restarting,
    };
  }

  /** Restarts into a ready update whenever the screen is locked and `isIdle` says that nothing is running. */
  setupIdleAutoRestart(isIdle: IsIdle): Dispose {
    let stopWatching: Dispose | undefined;
    // Some systems have to be asked again and again, so this begins with the update.
    const follow = ({ type }: AppUpdateState): void => {
      if (type === AppUpdateStateType.Ready) {
        stopWatching ??= this.#deps.onScreenLocked(
          () => void this.tryLockScreenAutoRestart(isIdle),
        );
      } else {
        stopWatching?.();
        stopWatching = undefined;
      }
    };
    follow(this.updateStateService.state);
    const stopFollowing = this.updateStateService.onStateChange(follow);
    return () => {
      stopFollowing();
      stopWatching?.();
    };
  }

  /** Never rejects. */
  async tryLockScreenAutoRestart(isIdle: IsIdle): Promise<void> {
    const { log, isAutoUpdateEnabled, isAutomaticUpdateBlocked } = this.#deps;
    const { nativeProvider: provider, updateStateService } = this;
    const skip = (reason: string) =>
      log.info(`[AutoUpdater] Skip lock-screen auto-restart: ${reason}`);
    try {
      const isReady = updateStateService.state.type === AppUpdateStateType.Ready;
      if (!isReady || !isAutoUpdateEnabled() || isAutomaticUpdateBlocked()) return;
      if (!provider.hasInstallableArtifact()) return skip('no local installable artifact');
      if (provider.isUpdaterRestarting()) return;
      if (!(await isIdle())) return skip('tasks are running');
      if (!(await provider.canActivateWithoutElevation())) {
        return skip('activation would require elevation');
      }
      // A task may have started in the meantime.
      if (!(await isIdle())) return skip('tasks are running');
      log.info('[AutoUpdater] Lock-screen + idle + ready: auto-restarting to apply update');
      await this.installUpdate('automatic');
    } catch (error) {
      log.warn('[AutoUpdater] Lock-screen auto-restart failed', { error: errorMessage(error) });
    }
  }

  async #confirmDiscard(status: 'dirty' | 'unknown'): Promise<boolean> {
    const { dialogs, t } = this.#deps;
    const text = t(status === 'dirty' ? 'quit.cloud.dirty' : 'quit.cloud.unknown');
    const buttons = [t('quit.confirm.button.quit'), t('quit.confirm.button.cancel')];
    return (await dialogs.message(null, { kind: 'question', text, buttons })) === 0;
  }

  #syncMenuUpdateState(state: AppUpdateState): void {
    const { setMenuUpdate } = this.#deps;
    const update = getStateUpdate(state);
    if (update) {
      const version = parseVersion(update.version)?.core.join('.') ?? update.version;
      setMenuUpdate({ version, onClick: () => this.#applyFromMenu() });
    } else if (removesMenuEntry.has(state.type)) {
      setMenuUpdate(undefined);
    }
  }

  #applyFromMenu(): void {
    this.#followUp().catch((error: unknown) => {
      this.#deps.log.warn('[AutoUpdater] Update from the menu failed', {
        error: errorMessage(error),
      });
    });
  }

  /** Does what the user expects next of the update that the menu shows. */
  async #followUp(): Promise<void> {
    const { type } = this.updateStateService.state;
    if (type === AppUpdateStateType.Ready) await this.installUpdate();
    else if (type === AppUpdateStateType.AvailableForDownload)
      await this.nativeProvider.downloadUpdate();
    else await this.runMenuStyleUpdateCheck('menu');
  }

  #describe() {
    const { type, policy } = this.updateStateService.state;
    return { stateType: type, policyCurrentVersion: policy.currentVersion };
  }
}

const removesMenuEntry = new Set<AppUpdateState['type']>([
  AppUpdateStateType.Disabled,
  AppUpdateStateType.Idle,
  AppUpdateStateType.ReinstallRequired,
]);
