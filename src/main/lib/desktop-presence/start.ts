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
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { type AsyncDispose, disposeAll } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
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
    disposeAll(disposals);
    notifications.closeAll();
    await tray.dispose();
  };
}

/**
 * Shows the icon in the tray, as soon as the desktop has one. Drawing it loads the image library, so this is called
 * once the first page has loaded.
 */
export function startTrayIcon(): void {
  const { tray } = getDesktopPresence();
  tray.createTray().catch((error: unknown) => {
    const data = { error: errorMessage(error) };
    createCategoryLogger('Tray').warn('Failed to show the tray icon', data);
  });
}
