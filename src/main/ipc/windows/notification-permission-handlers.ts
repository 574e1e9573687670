import * as z from 'zod';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { desktopApiIpc, type DesktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import { missingMacNotifier } from '#main/lib/desktop/notifications/mac-notifier.ts';
import {
  guidancePromptCountSetting,
  NotificationPermissionGuide,
} from '#main/lib/desktop/notifications/permission-guidance.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { windowManager } from '#main/lib/desktop/window-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { runProgram } from '#main/lib/system/run-program.ts';
import { NOTIFICATION_PERMISSION_IPC } from '#shared/desktop-api/channels.ts';

const systemSettings = 'x-apple.systempreferences:com.apple.preference.notifications';

/** Serves the guidance that leads a user on macOS to the notification settings. */
export function registerNotificationPermissionGuidanceIpc(
  guide: NotificationPermissionGuide = createGuide(),
  ipc: Pick<DesktopApiIpc, 'handle'> = desktopApiIpc,
): void {
  const noArguments = z.tuple([]);
  ipc.handle(NOTIFICATION_PERMISSION_IPC.status, noArguments, () =>
    guide.queryNotificationPermissionStatus(),
  );
  ipc.handle(NOTIFICATION_PERMISSION_IPC.openSettings, noArguments, () => guide.openSettings());
  ipc.handle(NOTIFICATION_PERMISSION_IPC.dismiss, noArguments, () => guide.dismiss());
  guide.startNotificationPermissionMonitor();
}

function createGuide(): NotificationPermissionGuide {
  return new NotificationPermissionGuide({
    platform: process.platform,
    notifier: missingMacNotifier,
    openSystemSettings: async () => (await runProgram('open', [systemSettings])).exitCode === 0,
    getWindows: () => windowManager.getAll(),
    onWindowFocused(listener) {
      getShell().windows.onOpened((window) => {
        window.onFocusChanged((isFocused) => isFocused && listener());
      });
    },
    promptCount: {
      read: () => getSetting(guidancePromptCountSetting),
      write: (count) => setSetting(guidancePromptCountSetting, count),
    },
    track: (event) => trackingService.track(event),
    log: createCategoryLogger('NotificationPermission'),
  });
}
