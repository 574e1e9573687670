import * as z from 'zod';
import { initDatabase } from '#main/lib/data/db/database.ts';
import {
  ClosePolicy,
  closeWindowActionSetting,
} from '#main/lib/desktop/activation/close-policy.ts';
import { desktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import { registerQuitSequence } from '#main/lib/desktop/relaunch.ts';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { t } from '#main/lib/desktop/language.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { restorePreventSleep } from '#main/lib/desktop/sleep/prevent-sleep.ts';
import { windowManager } from '#main/lib/desktop/window-manager.ts';
import { flushLogs } from '#main/lib/logging/logger.ts';
import { QuitSequence } from '#main/lib/system/lifecycle/quit-sequence.ts';
import { serviceRegistry } from '#main/lib/system/lifecycle/service-registry.ts';
import { WINDOW_CLOSE_REASON_IPC } from '#shared/desktop-api/channels.ts';
import type { BackgroundTaskStatus } from '#shared/background-tasks.ts';
import { waitAtMost, withDeadline } from '#shared/async/deadline.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

/** A browser that still runs then ends with this process. */
const longestShellEndMs = 20_000;
/** A system that shuts down does not wait long. */
const longestAnnouncementMs = 2000;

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
    onQuittingChanged(isQuitting) {
      notifyWindowCloseReasonChanged(isQuitting);
      recordQuitting(isQuitting).catch(() => {});
    },
    log,
  });
  const closePolicy = new ClosePolicy({
    windows,
    dialogs,
    isQuitting: () => quit.isQuitting,
    readAction: () => getSetting(closeWindowActionSetting),
    countRunningTasks,
    background: { find: findBackgroundWork, stopTasks: stopBackgroundTasks },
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

/** What the user has set up to go on is mentioned only once. */
const mentionedSettings = {
  schedules: defineMention('background.schedules-mentioned-at-quit'),
  phones: defineMention('background.phones-mentioned-at-quit'),
};

/** Prints that tasks go on, if there are any. A signal closes the windows without a question. */
export async function announceBackgroundTasks(): Promise<void> {
  const status = await withDeadline(longestAnnouncementMs, () => readBackgroundStatus());
  if (status?.runningTasks) process.stdout.write(`${t('quit.goesOn.tasks')}\n`);
}

/** Returns undefined if nobody is signed in, or if the deployment does not have the service. */
async function readBackgroundStatus(): Promise<BackgroundTaskStatus | undefined> {
  const { getBackgroundTasks } = await import('#main/lib/agent-engines/engines.ts');
  return getBackgroundTasks()
    .getStatus()
    .catch(() => undefined);
}

async function findBackgroundWork(): Promise<'tasks' | 'schedules' | 'phones' | undefined> {
  const { runningTasks, hasSchedules, hasPhones } = (await readBackgroundStatus()) ?? {};
  if (runningTasks) return 'tasks';
  const isNew = (work: keyof typeof mentionedSettings): boolean =>
    !getSetting(mentionedSettings[work]);
  const found =
    hasSchedules && isNew('schedules')
      ? 'schedules'
      : hasPhones && isNew('phones')
        ? 'phones'
        : undefined;
  if (found) setSetting(mentionedSettings[found], true);
  return found;
}

function defineMention(key: string) {
  return defineSetting({ key, schema: z.boolean(), default: false, scope: 'device' });
}

async function stopBackgroundTasks(): Promise<void> {
  const { getBackgroundTasks } = await import('#main/lib/agent-engines/engines.ts');
  await getBackgroundTasks().stopAll();
}

/** Tells the pages why their windows close from now on. */
function notifyWindowCloseReasonChanged(isQuitting: boolean): void {
  desktopApiIpc.broadcast(WINDOW_CLOSE_REASON_IPC.changed, isQuitting ? 'quit' : 'window');
}

/** Lets the next start know that this one did not crash. */
async function recordQuitting(isQuitting: boolean): Promise<void> {
  const { getSessionRecord } = await import('#main/lib/diagnostics/health/session-record.ts');
  getSessionRecord().setQuitting(isQuitting);
}
