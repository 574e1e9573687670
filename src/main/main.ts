import { AppProfile } from '#shared/profile/app-profile.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { applyLocalAuthOverride } from './auth/credential/local-auth-override.ts';
import { getServiceEndpoints } from './lib/config/endpoints/service-endpoints.ts';
import { getApplicationVersion } from './lib/config/release.ts';
import { closeDatabase } from './lib/data/db/database.ts';
import type { DatabaseRecovery } from './lib/data/db/recover-database.ts';
import { getSetting } from './lib/data/settings/settings.ts';
import { registerIpcHandlers } from '#main/lib/desktop/ipc/register-ipc-handlers.ts';
import { deepLinks } from './lib/desktop/deep-links/deep-links.ts';
import { t } from './lib/desktop/language.ts';
import { QuitConfirmation } from './lib/desktop/quit-confirmation.ts';
import { getShell } from './lib/desktop/shell.ts';
import { windowManager } from './lib/desktop/window-manager.ts';
import { registerLocalFileScheme } from './lib/files/access/local-file-scheme.ts';
import { createCategoryLogger, flushLogs, getLogger } from '#main/lib/logging/logger.ts';
import { openMainDatabase } from './lib/product/main-database.ts';
import {
  registerErrorHandlers,
  registerShutdownSignals,
} from './lib/system/lifecycle/process-events.ts';
import { QuitSequence } from './lib/system/lifecycle/quit-sequence.ts';
import { serviceRegistry } from './lib/system/lifecycle/service-registry.ts';
import { runStartupTasks } from './lib/system/lifecycle/startup-tasks.ts';
import { appRouter } from './rpc/router.ts';
import { serveRpc } from './rpc/serve.ts';
import { startupTasks } from './startup-tasks.ts';

/** Shows the main window as soon as it can; the services start while the browser does. */
export async function startMain(): Promise<void> {
  AppProfile.bootstrap(applyLocalAuthOverride(profileDefinition));
  const log = createCategoryLogger('Main');
  registerErrorHandlers({ process, log });
  log.info('Starting', { version: getApplicationVersion(), node: process.version });
  const { app, dialogs, ipc, schemes, windows } = getShell();
  const quit = new QuitSequence({
    windows: () => windows.all(),
    services: serviceRegistry,
    async exit() {
      await app.quit();
      await flushLogs();
      process.exit(0);
    },
    log,
  });
  let isReady = false;
  registerShutdownSignals({ process, quit, isReady: () => isReady, log });

  new QuitConfirmation({
    windows,
    dialogs,
    countRunningTasks,
    log,
  }).watch();

  registerIpcHandlers();
  registerLocalFileScheme(schemes);
  ipc.acceptChannels('rpc', (channel, caller) => {
    serveRpc(appRouter, async ({ expectedScope }) => ({ caller, expectedScope }), channel);
  });

  const startServices = async (): Promise<void> => {
    await Promise.all([getLogger().init(), applyProxySetting()]);
    void runStartupTasks(startupTasks, { services: serviceRegistry, log });
  };
  const start = async (): Promise<void> => {
    const recovery = openMainDatabase();
    serviceRegistry.register('database', { dispose: closeDatabase });
    isReady = true;
    applyStoredChoices();
    await Promise.all([app.start(), startServices()]);
    await windowManager.showMainWindow();
    console.info(`${describeWindow()}\n${t('desktop.howToQuit')}`);
    await deepLinks.openFirst(process.argv);
    showRecovery(recovery).catch((error: unknown) => {
      log.warn('The user was not told of the recovered data', error);
    });
  };
  const started = start();
  const takeLaunch = async (argv: string[]): Promise<void> => {
    await started;
    if (!(await quit.cancelQuit())) return;
    await windowManager.showMainWindow();
    await deepLinks.openFirst(argv);
  };
  app.answerLaunches(({ argv }) => {
    // The later launch waits until this process has gone, and then starts by itself.
    if (serviceRegistry.isShuttingDown) return undefined;
    void takeLaunch(argv);
    return `${t('entry.alreadyRunning')} ${describeWindow()}`;
  });
  // Not earlier: a start that fails closes its window too, and has yet to say why.
  await started;
  const quitWithoutWindows = (): void => {
    if (windows.all().length === 0) void quit.requestAppQuit('all-windows-closed');
  };
  app.onAllClosed(quitWithoutWindows);
  quitWithoutWindows();
}

/** Where the person finds the main window. */
function describeWindow(): string {
  const { app } = getShell();
  const window = windowManager.getMainWindow();
  if (app.mode !== 'any-browser' || !window) return t('desktop.windowOpen');
  return t('desktop.openAddress', { address: app.newAddress(window) });
}

/** What people have chosen for the whole application and everything else builds on. */
function applyStoredChoices(): void {
  const mode = getSetting('appMode');
  if (typeof mode === 'string') AppProfile.selectRuntimeMode(mode);
  getServiceEndpoints().initializeCustomDomain(getSetting('customDomain'));
}

/** Before anything asks the network: no request is to leave without the proxy that the user has chosen. */
async function applyProxySetting(): Promise<void> {
  const { getProxySettingApplier } = await import('./lib/network/proxy-setting.ts');
  const { readProxySetting } = await import('./lib/data/settings/proxy-choice.ts');
  await getProxySettingApplier().apply(readProxySetting(getShell().secrets));
}

async function countRunningTasks(): Promise<number> {
  const { getChatSessions } = await import('./lib/chat-sessions/chat-sessions.ts');
  return getChatSessions().sessions.getRunningTaskIds().length;
}

async function showRecovery(recovery: DatabaseRecovery | undefined): Promise<void> {
  if (!recovery) return;
  await getShell().dialogs.message(null, {
    kind: 'warning',
    text: t('desktop.dataRecovered'),
    detail: t('desktop.damagedFileKept', { file: recovery.keptFile }),
    buttons: [t('common.close')],
  });
}
