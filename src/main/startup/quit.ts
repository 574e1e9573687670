import { initDatabase } from '#main/lib/data/db/database.ts';
import {
  ClosePolicy,
  closeWindowActionSetting,
} from '#main/lib/desktop/activation/close-policy.ts';
import { desktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import { registerQuitSequence } from '#main/lib/desktop/relaunch.ts';
import { getSetting } from '#main/lib/data/settings/settings.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { restorePreventSleep } from '#main/lib/desktop/sleep/prevent-sleep.ts';
import { windowManager } from '#main/lib/desktop/window-manager.ts';
import { flushLogs } from '#main/lib/logging/logger.ts';
import { QuitSequence } from '#main/lib/system/lifecycle/quit-sequence.ts';
import { serviceRegistry } from '#main/lib/system/lifecycle/service-registry.ts';
import { WINDOW_CLOSE_REASON_IPC } from '#shared/desktop-api/channels.ts';
import { waitAtMost } from '#shared/async/deadline.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

/** A browser that still runs then ends with this process. */
const longestShellEndMs = 20_000;

/** Creates the application's quit sequence, which asks before it ends running tasks. */
export function createQuitSequence(log: CategoryLogger): QuitSequence {
  const { app, dialogs, windows } = getShell();
  const quit = new QuitSequence({
    windows: () => windows.all(),
    services: serviceRegistry,
    resources: [
      { name: 'Database', restore: () => initDatabase() },
      { name: 'Sleep blocker', restore: restorePreventSleep },
    ],
    async exit() {
      try {
        await waitAtMost(longestShellEndMs, app.quit());
      } catch (error) {
        log.warn('Failed to close the shell', { error: errorMessage(error) });
      }
      await flushLogs();
      process.exit(0);
    },
    onQuittingChanged: notifyWindowCloseReasonChanged,
    log,
  });
  const closePolicy = new ClosePolicy({
    windows,
    dialogs,
    platform: process.platform,
    isQuitting: () => quit.isQuitting,
    readAction: () => getSetting(closeWindowActionSetting),
    countRunningTasks,
    log,
  });
  closePolicy.watch();
  windowManager.closePolicy = closePolicy;
  windowManager.isAppQuitting = () => quit.isQuitting;
  registerQuitSequence(quit);
  return quit;
}

/** Quits when the last window closes, or now if it has closed already. */
export function quitWithLastWindow(quit: QuitSequence): void {
  const { app, windows } = getShell();
  const quitIfNoWindow = (): void => {
    if (windows.all().every(({ isPanel }) => isPanel))
      void quit.requestAppQuit('all-windows-closed');
  };
  app.onAllClosed(quitIfNoWindow);
  quitIfNoWindow();
}

async function countRunningTasks(): Promise<number> {
  const { getChatSessions } = await import('#main/lib/chat-sessions/chat-sessions.ts');
  return getChatSessions().sessions.getRunningTaskIds().length;
}

/** Tells the pages why their windows close from now on. */
function notifyWindowCloseReasonChanged(isQuitting: boolean): void {
  desktopApiIpc.broadcast(WINDOW_CLOSE_REASON_IPC.changed, isQuitting ? 'quit' : 'window');
}
