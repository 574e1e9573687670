import { addGateFeature } from '#main/lib/config/gates/gate-registry.ts';
import { deeplinkRoutes } from '#main/lib/desktop/deep-links/deep-links.ts';
import { onTextLanguageChanged } from '#main/lib/desktop/language.ts';
import {
  logMacNotifierSnapshotOnce,
  missingMacNotifier,
} from '#main/lib/desktop/notifications/mac-notifier.ts';
import { registerTaskNotificationsFeature } from '#main/lib/desktop/notifications/task-notifications-gate.ts';
import { registerDesktopUnreadPerfFixFeature } from '#main/lib/desktop/unread/perf-fix-gate.ts';
import { windowManager } from '#main/lib/desktop/window-manager.ts';
import type { AsyncDispose } from '#shared/async/disposable.ts';
import { getDesktopPresence } from './desktop-presence.ts';

/** Notifies of tasks and opens them, until disposed. */
export function startDesktopPresence(): AsyncDispose {
  const { tray, notifications, notifier } = getDesktopPresence();
  const disposals = [
    onTextLanguageChanged(() => tray.buildMenu()),
    addGateFeature(registerDesktopUnreadPerfFixFeature),
    addGateFeature(registerTaskNotificationsFeature),
    notifier.start(),
  ];
  deeplinkRoutes.taskActivations = {
    take: (id) => {
      const activation = notifications.take(id);
      if (!activation) return undefined;
      const { scope, ...click } = activation;
      return { click, scope };
    },
  };
  if (process.platform === 'darwin') {
    logMacNotifierSnapshotOnce({
      notifier: missingMacNotifier,
      resolve: () => {
        throw new Error('not installed');
      },
      shellVersion: process.version,
    });
  }
  tray.init({
    getMainWorkspaceWindow: () => windowManager.getMainWorkspaceWindow(),
    createMainWindow: () => windowManager.createMainWindow(),
  });
  const { closePolicy } = windowManager;
  if (closePolicy) closePolicy.isTrayShown = () => tray.isShown;
  return async () => {
    deeplinkRoutes.taskActivations = undefined;
    disposals.forEach((dispose) => dispose());
    notifications.closeAll();
    await tray.dispose();
  };
}

/** Shows the icon in the tray. Drawing it loads the image library, so this waits until the first page has loaded. */
export async function startTrayIcon(): Promise<void> {
  await getDesktopPresence().tray.createTray();
}
