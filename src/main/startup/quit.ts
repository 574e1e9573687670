import { initDatabase } from '#main/lib/data/db/database.ts';
import { QuitConfirmation } from '#main/lib/desktop/quit-confirmation.ts';
import { registerQuitSequence } from '#main/lib/desktop/relaunch.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { windowManager } from '#main/lib/desktop/window-manager.ts';
import { flushLogs } from '#main/lib/logging/logger.ts';
import { QuitSequence } from '#main/lib/system/lifecycle/quit-sequence.ts';
import { serviceRegistry } from '#main/lib/system/lifecycle/service-registry.ts';
import type { CategoryLogger } from '#shared/logger.ts';

/** Creates the application's quit sequence, which asks before it ends running tasks. */
export function createQuitSequence(log: CategoryLogger): QuitSequence {
  const { app, dialogs, windows } = getShell();
  new QuitConfirmation({ windows, dialogs, countRunningTasks, log }).watch();
  const quit = new QuitSequence({
    windows: () => windows.all(),
    services: serviceRegistry,
    resources: [{ name: 'Database', restore: () => initDatabase() }],
    async exit() {
      await app.quit();
      await flushLogs();
      process.exit(0);
    },
    log,
  });
  windowManager.isAppQuitting = () => quit.isQuitting;
  registerQuitSequence(quit);
  return quit;
}

/** Quits when the last window closes, or now if it has closed already. */
export function quitWithLastWindow(quit: QuitSequence): void {
  const { app, windows } = getShell();
  const quitIfNoWindow = (): void => {
    if (windows.all().length === 0) void quit.requestAppQuit('all-windows-closed');
  };
  app.onAllClosed(quitIfNoWindow);
  quitIfNoWindow();
}

async function countRunningTasks(): Promise<number> {
  const { getChatSessions } = await import('#main/lib/chat-sessions/chat-sessions.ts');
  return getChatSessions().sessions.getRunningTaskIds().length;
}
