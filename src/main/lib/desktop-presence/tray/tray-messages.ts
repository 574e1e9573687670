import { isIdentityHostScopeCurrent } from '#main/auth/identity/host-scope.ts';
import { desktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { trayNavigationSchema, trayPendingChatsSchema } from '#shared/desktop-api/presence.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { TrayService } from './tray-service.ts';

/** Serves the pages' messages to the tray. `loadTray` runs with the first one. */
export function registerTrayMessages(loadTray: () => Promise<TrayService>): void {
  const log = createCategoryLogger('DesktopPresence');
  const call = (scope: LocalIdentityScope, action: (tray: TrayService) => void): void => {
    loadTray()
      .then((tray) => {
        if (isIdentityHostScopeCurrent(scope)) action(tray);
      })
      .catch((error: unknown) =>
        log.warn('Failed to update the tray', { error: errorMessage(error) }),
      );
  };
  desktopApiIpc.on('tray:navigation-ready', trayNavigationSchema, (from, scope) =>
    call(scope, (tray) => tray.releaseNavigation(from, scope)),
  );
  desktopApiIpc.on('tray:update-pending-chats', trayPendingChatsSchema, (_from, chatIds, scope) =>
    call(scope, (tray) => tray.updatePendingChats(chatIds)),
  );
  desktopApiIpc.on('tray:refresh-menu', trayNavigationSchema, (_from, scope) =>
    call(scope, (tray) => tray.refreshMenu()),
  );
}
