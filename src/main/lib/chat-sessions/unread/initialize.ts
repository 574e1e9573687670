import { captureSharedChatIdentityOwner, getAuthManagerV2 } from '#main/auth/accounts.ts';
import { captureDataOwner } from '#main/auth/identity/scope.ts';
import { getSessionUnread } from '#main/lib/desktop/unread/session-unread.ts';
import { createDesktopUnreadRepository } from '#main/lib/desktop/unread/unread-repository.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { startHistoricalUnreadMigration } from './historical-migration.ts';
import { migrateHistoricalUnread, type SessionEventHistory } from './historical-unread.ts';

/** Set by the area that records sessions for other devices. */
export const unreadSources: { history?: SessionEventHistory } = {};

/** Keeps the unread marks up to date, whether or not a window is open, until disposed. */
export function initializeSessionUnread(): { dispose: () => void } {
  const unread = getSessionUnread();
  const stopWatching = unread.watchInBackground();
  const accounts = getAuthManagerV2();
  const migration = startHistoricalUnreadMigration(
    (scope) => {
      if (scope) unread.announceAll(scope);
      else unread.invalidate();
    },
    {
      captureScope: () => captureDataOwner(),
      captureSharedOwner: captureSharedChatIdentityOwner,
      migrate: (signal) =>
        migrateHistoricalUnread(signal, createDesktopUnreadRepository(), unreadSources.history),
      onIdentityChanged: (listener) => accounts.onLocalIdentityStatusChanged(listener),
      onProfileChanged: AppProfile.onRuntimeChange,
      log: createCategoryLogger('SessionUnread'),
    },
  );
  return {
    dispose() {
      migration.dispose();
      stopWatching();
    },
  };
}
