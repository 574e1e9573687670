import { closeDatabase } from './lib/data/db/database.ts';
import type { DatabaseRecovery } from './lib/data/db/recover-database.ts';
import { registerIpcHandlers } from './lib/desktop-api/register-ipc-handlers.ts';
import { deepLinks } from './lib/desktop/deep-links/deep-links.ts';
import { t } from './lib/desktop/language.ts';
import { getShell } from './lib/desktop/shell.ts';
import { windowManager } from './lib/desktop/window-manager.ts';
import { createCategoryLogger, flushLogs, getLogger } from './lib/observability/logger.ts';
import {
  registerErrorHandlers,
  registerShutdownSignals,
} from './lib/system/lifecycle/process-events.ts';
import { resolveLocalIdentitySourcePath } from './lib/system/identity-startup/source-directories.ts';
import { QuitSequence } from './lib/system/lifecycle/quit-sequence.ts';
import { serviceRegistry } from './lib/system/lifecycle/service-registry.ts';
import { runStartupTasks } from './lib/system/lifecycle/startup-tasks.ts';
import { ensureUserDataDirWritable } from './lib/system/lifecycle/user-data-check.ts';
import { openData } from './open-data.ts';
import { appRouter } from './rpc/router.ts';
import { serveRpc } from './rpc/serve.ts';
import { startupTasks } from './startup-tasks.ts';

/** Shows the main window as soon as it can; the services start while its page is being drawn. */
export async function startMain(): Promise<void> {
  const log = createCategoryLogger('Main');
  registerErrorHandlers({ process, log });
  ensureUserDataDirWritable(resolveLocalIdentitySourcePath());
  const { app, ipc, windows } = getShell();
  if (!app.requestSingleInstance()) {
    // The running instance is being told of this launch.
    await app.quit();
    return;
  }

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

  registerIpcHandlers();
  ipc.acceptChannels('rpc', (channel, caller) => {
    serveRpc(appRouter, async ({ expectedScope }) => ({ caller, expectedScope }), channel);
  });

  const activate = async (argv: string[]): Promise<void> => {
    const window = await windowManager.showMainWindow();
    if (app.mode === 'any-browser') {
      console.info(t('desktop.openAddress', { address: app.newAddress(window) }));
    }
    await deepLinks.openFirst(argv);
  };
  const start = async (): Promise<void> => {
    // The browser takes longest, so it starts first.
    const [, recovery] = await Promise.all([app.start(), openData(), getLogger().init()]);
    serviceRegistry.register('database', { dispose: closeDatabase });
    isReady = true;
    await activate(process.argv);
    if (recovery) void showRecovery(recovery);
  };
  const started = start();
  const takeLaunch = async (argv: string[]): Promise<void> => {
    await started;
    if (await quit.cancelQuit()) await activate(argv);
  };
  app.onSecondInstance(({ argv }) => void takeLaunch(argv));
  app.onAllClosed(() => void quit.requestAppQuit('all-windows-closed'));
  await started;
  await runStartupTasks(startupTasks, { services: serviceRegistry, log });
}

async function showRecovery({ keptFile }: DatabaseRecovery): Promise<void> {
  await getShell().dialogs.message(null, {
    kind: 'warning',
    text: t('desktop.dataRecovered'),
    detail: t('desktop.damagedFileKept', { file: keptFile }),
    buttons: [t('common.close')],
  });
}
