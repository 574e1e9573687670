import path from 'node:path';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { getBackgroundTasks } from '#main/lib/agent-engines/engines.ts';
import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import {
  getApplicationVersion,
  getInstallation,
  getRuntimeReleaseVersion,
} from '#main/lib/config/release.ts';
import { getDeviceUserDataDir } from '#main/lib/data/paths/path-manager.ts';
import { getDesktopPresence } from '#main/lib/desktop-presence/desktop-presence.ts';
import { desktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import { t } from '#main/lib/desktop/language.ts';
import { restartApplication } from '#main/lib/desktop/relaunch.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { createCategoryLogger, getLogger } from '#main/lib/logging/logger.ts';
import { registerUpdaterDescription } from '#main/lib/diagnostics/archive/updater-description.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { getMachineId } from '#main/lib/observability/machine-id.ts';
import { appendEntryDiagnostic } from '#main/lib/observability/start-log.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { provideDistributionChannels } from '#main/lib/observability/usage/desktop-growth.ts';
import { updateMigrationGuard } from '#main/lib/selective-migration/update-guard.ts';
import { isHarmony } from '#main/lib/system/entry-names.ts';
import { runProgram } from '#main/lib/system/run-program.ts';
import { NativeUpdaterProvider } from '#main/lib/updates/install/provider/native-updater-provider.ts';
import { AppUpdateService } from '#main/lib/updates/service/app-update-service.ts';
import { isAutoUpdateEnabled } from '#main/lib/updates/service/auto-update-setting.ts';
import { HarmonyUpdateProvider } from '#main/lib/updates/service/harmony-update-provider.ts';
import { fetchReleaseNotes } from '#main/lib/updates/service/release-notes.ts';
import { DeviceFacts } from '#main/lib/updates/state/check/device-facts.ts';
import { UpdateChecks } from '#main/lib/updates/state/check/update-checks.ts';
import { InstallationInfo } from '#main/lib/updates/state/install-info.ts';
import type { AsyncDispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { CN_PRODUCT, PRODUCT } from '#shared/profile/product-identity.ts';

/** Starts to look for updates, and answers the pages' requests about them, until disposed. */
export async function startAppUpdates(): Promise<AsyncDispose> {
  const log = createCategoryLogger('Updates');
  const { windows, dialogs, power } = getShell();
  const current = getInstallation();
  const { isPackaged, platform } = current;
  const fetch = getNetworkRuntime().getFetch();
  const installation = new InstallationInfo({
    installation: current,
    environment: process.env,
    runProgram,
    getAppDataPath: getDeviceUserDataDir,
    getApplicationVersion,
    getReleaseVersion: getRuntimeReleaseVersion,
    isAutoUpdateEnabled,
    appendDiagnostic: appendEntryDiagnostic,
    log,
  });
  provideDistributionChannels(() => installation.readDistributionChannels());
  const checks = new UpdateChecks({
    profile: AppProfile,
    getAuthManager: getAuthManagerV2,
    installation,
    facts: new DeviceFacts({ log }),
    getCurrentVersion: getRuntimeReleaseVersion,
    getDeviceId: getMachineId,
    fetch,
    log,
  });
  const own = { checks, installation, isPackaged, fetch, log };
  let provider: NativeUpdaterProvider | undefined;
  const service = new AppUpdateService({
    getPolicyState: () => installation.getUpdatePolicyState(),
    createProvider: (stateService) => {
      if (isHarmony(platform)) return new HarmonyUpdateProvider({ stateService, log });
      return (provider = createNativeProvider({ stateService, ...own }));
    },
    fetchReleaseNotes: async (version) => {
      if (!AppProfile.content.isReleaseNoteEnabled()) return null;
      const releaseLine = AppProfile.updateReleaseLine;
      return fetchReleaseNotes(version, { fetch, getTokens: getAuthManagerV2, releaseLine });
    },
    setMenuUpdate: (update) => getDesktopPresence().tray.setUpdateAvailable(update),
    // Messages are stored as the user types them, so a restart loses none.
    preflightCloudDrafts: async () => ({ status: 'clean', release() {} }),
    isAutomaticUpdateBlocked: () => updateMigrationGuard.isAutomaticUpdateBlocked(),
    isAutoUpdateEnabled,
    isPackaged,
    platform,
    dialogs,
    onScreenLocked: power.onLocked,
    ipc: desktopApiIpc,
    t,
    appendDiagnostic: appendEntryDiagnostic,
    log,
  });
  service.registerDebugHandlers();
  try {
    await service.init(() => windows.all());
  } catch (error) {
    log.warn('Failed to start the updater', { error: errorMessage(error) });
    return () => {};
  }
  const stopDescribing = registerUpdaterDescription(async () => ({
    ...(await service.getAppUpdateSnapshot()),
    diagnostics: service.updateStateService.diagnostics,
  }));
  const isIdle = async (): Promise<boolean> =>
    getChatSessions().sessions.getRunningTaskIds().length === 0 && !(await hasBackgroundTasks());
  const stop = isPackaged && provider ? service.setupIdleAutoRestart(isIdle) : () => {};
  return () => {
    stop();
    stopDescribing();
    provider?.spawnQuitFinalize();
  };
}

/** Creates the part that downloads and installs new versions on this system. */
function createNativeProvider(
  deps: Pick<
    ConstructorParameters<typeof NativeUpdaterProvider>[0],
    'stateService' | 'checks' | 'installation' | 'isPackaged' | 'fetch' | 'log'
  >,
): NativeUpdaterProvider {
  return new NativeUpdaterProvider({
    ...deps,
    profile: AppProfile,
    getRunningVersion: getRuntimeReleaseVersion,
    getAuthContext: () => getAuthManagerV2().getCommittedAuthContextSnapshot(),
    onSignedIn: (listener) =>
      getAuthManagerV2().onAuthContextChanged(({ reason }) => {
        if (reason === 'login') listener();
      }),
    isOverseas: PRODUCT !== CN_PRODUCT,
    isAutoUpdateEnabled,
    runGuarded: (operation, skipped, isAutomatic) =>
      updateMigrationGuard.runUpdate(operation, skipped, isAutomatic),
    async restart(onCertain) {
      if (await mayStopBackgroundTasks()) await restartApplication('update', [], onCertain);
    },
    onRestartCommitted: () => updateMigrationGuard.markRestartCommitted(),
    directory: path.join(getDeviceUserDataDir(), 'updates'),
    logsDirectory: getLogger().getLogsDirectory(),
    track: (event) => void trackingService.trackImmediate(event).catch(() => {}),
  });
}

async function hasBackgroundTasks(): Promise<boolean> {
  const status = await getBackgroundTasks()
    .getStatus()
    .catch(() => undefined);
  return Boolean(status?.runningTasks);
}

/**
 * Asks about tasks in the background, and stops them if the user agrees. Unlike after a plain restart they would not go
 * on, because a new version ends the local services of the old one.
 */
async function mayStopBackgroundTasks(): Promise<boolean> {
  if (!(await hasBackgroundTasks())) return true;
  const choice = await getShell().dialogs.message(null, {
    kind: 'question',
    text: t('quit.confirm.tasksRunning'),
    detail: t('quit.confirm.tasksStop'),
    buttons: [t('quit.confirm.button.cancel'), t('quit.confirm.button.quit')],
    cancel: 0,
  });
  if (choice !== 1) return false;
  await getBackgroundTasks().stopAll();
  return true;
}
