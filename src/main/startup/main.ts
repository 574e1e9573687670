import { applyLocalAuthOverride } from '#main/auth/credential/local-auth-override.ts';
import { registerIpcHandlers } from '#main/ipc/register-ipc-handlers.ts';
import { loadDovriDotEnv } from '#main/lib/config/device-environment/device-environment.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { getApplicationVersion } from '#main/lib/config/release.ts';
import { closeDatabase } from '#main/lib/data/db/database.ts';
import type { DatabaseRecovery } from '#main/lib/data/db/recover-database.ts';
import { customDomainSetting } from '#main/lib/data/settings/application-settings.ts';
import { getSetting } from '#main/lib/data/settings/settings.ts';
import { registerTrayMessages } from '#main/lib/desktop-presence/tray/tray-messages.ts';
import { deeplinkRoutes } from '#main/lib/desktop/deep-links/deep-links.ts';
import { openObservedMainWindow } from '#main/lib/desktop/window-services/open-main-window.ts';
import { allocateHiddenConsoleOnWindows } from '#main/lib/desktop/hidden-console.ts';
import { desktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import { trustApplicationWindows } from '#main/lib/desktop/ipc/desktop-api-trust.ts';
import {
  initializeApplicationLanguage,
  onApplicationLanguageChanged,
  t,
} from '#main/lib/desktop/language.ts';
import { registerSkillAssetProtocol } from '#main/lib/extensions/skill-market/icons/skill-asset-scheme.ts';
import { registerPrivilegedSchemes } from '#main/lib/desktop/privileged-schemes.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { windowManager } from '#main/lib/desktop/window-manager.ts';
import { registerViewerSchemes } from '#main/lib/files/viewing/register-viewer-schemes.ts';
import { registerLocalFileScheme } from '#main/lib/files/access/register-local-file-scheme.ts';
import { createCategoryLogger, getLogger } from '#main/lib/logging/logger.ts';
import { openMainDatabase } from '#main/startup/main-database.ts';
import { getCrashLogger } from '#main/lib/system/lifecycle/crash-logger.ts';
import {
  registerErrorHandlers,
  registerShutdownSignals,
} from '#main/lib/system/lifecycle/process-events.ts';
import { whenFirstDrawn } from '#main/lib/system/lifecycle/first-drawing.ts';
import { serviceRegistry } from '#main/lib/system/lifecycle/service-registry.ts';
import { StartupRunner } from '#main/lib/system/lifecycle/startup-tasks.ts';
import { turnServices } from '#main/lib/system/lifecycle/turn-services.ts';
import { appRouter } from '#main/rpc/router.ts';
import { serveRpc } from '#main/rpc/serve.ts';
import { APPLICATION_LANGUAGE_CHANGED_CHANNEL } from '#shared/desktop-api/channels.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import type { RpcCall } from '#shared/rpc/channel.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { CoreServices } from './core-services.ts';
import { initPostWindowServices } from './post-window.ts';
import { announceBackgroundTasks, createQuitSequence, quitWithLastWindow } from './quit.ts';
import { answerLaterLaunches, describeMainWindow } from './second-instance.ts';
import { startupTasks } from './tasks.ts';

const log = createCategoryLogger('Main');

/** Starts the application and resolves once the main window exists. */
export async function startMain(): Promise<void> {
  AppProfile.bootstrap(applyLocalAuthOverride(profileDefinition));
  // Many services read the device's `.env` file, so an unreadable one fails the start here, with its name.
  loadDovriDotEnv();
  registerErrorHandlers({ process, log, crashLog: getCrashLogger() });
  log.info('Starting', { version: getApplicationVersion(), node: process.version });
  allocateHiddenConsoleOnWindows(log);
  const quit = createQuitSequence(log);
  let isReady = false;
  registerShutdownSignals({
    process,
    quit,
    isReady: () => isReady,
    announce: announceBackgroundTasks,
    log,
  });
  const core = new CoreServices();
  servePages(core);

  const recovery = openMainDatabase();
  serviceRegistry.register('database', { dispose: closeDatabase });
  isReady = true;
  applyStoredSettings();

  const runner = new StartupRunner(startupTasks, {
    services: serviceRegistry,
    log: createCategoryLogger('StartupTasks'),
  });
  turnServices.provide(() => runner.run('turn'));
  const started = openMainWindow(runner, core);
  answerLaterLaunches({ started, quit, log });
  await started;
  // Not earlier: a failed start closes its window too, and still has to report the failure.
  quitWithLastWindow(quit);
  showRecovery(recovery).catch((error: unknown) => {
    log.warn('Failed to tell the user about the recovered database', error);
  });
}

/** Registers the schemes and request handlers, which must exist before the first page loads. */
function servePages(core: CoreServices): void {
  const shell = getShell();
  registerPrivilegedSchemes(shell.schemes, profileDefinition.static.privilegedSchemes ?? []);
  registerLocalFileScheme(shell);
  registerViewerSchemes(shell.schemes);
  shell.schemes.register('mcp-app', async (request) =>
    (await import('#main/lib/mcp/apps/mcp-apps.ts')).getMcpApps().documents.serve(request),
  );
  shell.schemes.register('nkapp', async (request) =>
    (await import('#main/lib/apps/views/app-views.ts')).getAppViews().serve(request),
  );
  registerSkillAssetProtocol(shell.schemes, async (skillId) =>
    (await import('#main/lib/extensions/skill-market/skill-market.ts'))
      .getSkillMarket()
      .icons.getCachedIconFilePathById(skillId),
  );
  shell.schemes.register('picture', async (request) =>
    (await import('#main/lib/artifact-space/links/page-pictures.ts')).servePagePicture(request),
  );
  shell.schemes.register('space-file', async (request) =>
    (await import('#main/lib/spaces/drive/space-drives.ts'))
      .getSpaceDrives()
      .previews.serve(request),
  );
  shell.schemes.register('remote-asset', async (request) =>
    (await import('#main/lib/host-tools/runtimes/downloads/remote-assets.ts')).serveRemoteAsset(
      request,
    ),
  );
  deeplinkRoutes.requestAutoLogin = async (source, edition) =>
    (await import('#main/auth/auto-login.ts')).requestAutoLogin(source, edition);
  deeplinkRoutes.acceptReferral = async (link) =>
    (await import('#main/lib/rewards/current-links.ts')).acceptReferralLink(link);
  trustApplicationWindows(shell.windows);
  desktopApiIpc.answerAccessProbe();
  registerIpcHandlers();
  registerTrayMessages(
    async () =>
      (await import('#main/lib/desktop-presence/desktop-presence.ts')).getDesktopPresence().tray,
  );
  shell.ipc.acceptChannels('rpc', (channel, caller) => {
    const contextOf = async (call: RpcCall) => {
      await core.admit(call);
      return { caller, expectedScope: call.expectedScope };
    };
    serveRpc(appRouter, contextOf, channel);
  });
}

async function openMainWindow(runner: StartupRunner, core: CoreServices): Promise<void> {
  await applyProxySetting();
  // The application also works without a log file, and the logger has said in the terminal why there is none.
  await getLogger()
    .init()
    .catch(() => {});
  void runner.run('first-page');
  await getShell().app.start();
  void core.start(runner);
  await openObservedMainWindow(() => windowManager.showMainWindow());
  console.info(`${describeMainWindow()}\n${t('desktop.howToQuit')}`);
  // The later phases would delay the core services, and a scheduled task could start without the agent's tools.
  await Promise.all([whenFirstDrawn(), core.started]);
  await initPostWindowServices(runner);
}

/** Applies the settings that every service builds on. */
function applyStoredSettings(): void {
  initializeApplicationLanguage();
  onApplicationLanguageChanged((language) => {
    desktopApiIpc.broadcast(APPLICATION_LANGUAGE_CHANGED_CHANNEL, language);
  });
  getServiceEndpoints().initializeCustomDomain(getSetting(customDomainSetting));
}

/** Runs before a page loads or any service starts, so that no request bypasses the user's proxy. */
async function applyProxySetting(): Promise<void> {
  await (await import('./proxy.ts')).applyStoredProxySetting();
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
