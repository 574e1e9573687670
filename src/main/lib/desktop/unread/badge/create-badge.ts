import { createCategoryLogger, getLogger } from '#main/lib/logging/logger.ts';
import { runProgram } from '#main/lib/system/run-program.ts';
import type { Tray } from '#platform/shell/api.ts';
import { missingMacNotifier } from '../../notifications/mac-notifier.ts';
import { windowsNotificationHelper } from '../../notifications/notification-display.ts';
import { UnreadBadgeController } from './badge-controller.ts';
import { applyMacUnreadBadge, type MacDock, queryMacBadgePermission } from './mac-badge.ts';
import { readWindowsBadgePermission, WindowsBadgePermissions } from './windows-badge.ts';

interface Deps {
  tray: Pick<Tray, 'setBadge'>;
  platform: NodeJS.Platform;
  dock?: MacDock;
  /** Called with each count that is shown. */
  onApplied: (count: number) => void;
}

const taskbarKey = 'taskbar';

/** Creates the badge of the system that the application runs on. */
export function createUnreadBadge({ tray, platform, dock, onApplied }: Deps) {
  const log = createCategoryLogger('UnreadBadge');
  const showInDock = (count: number): void => {
    onApplied(count);
    void tray.setBadge(count);
  };
  if (platform === 'darwin') {
    const isDebugLogging = getLogger().isDebugEnabled();
    return new UnreadBadgeController(
      () => queryMacBadgePermission(missingMacNotifier),
      (count) => {
        onApplied(count);
        applyMacUnreadBadge(count, true, { dock, isDebugLogging, log });
      },
    );
  }
  if (platform === 'win32') {
    const helperPath = windowsNotificationHelper();
    const permissions = new WindowsBadgePermissions({
      read: () => readWindowsBadgePermission({ runProgram, helperPath, log }),
      now: Date.now,
      log,
    });
    return new UnreadBadgeController(
      () => permissions.queryWindowsBadgePermission(taskbarKey),
      showInDock,
    );
  }
  return new UnreadBadgeController(async () => true, showInDock);
}
