import { getSetting } from '#main/lib/data/settings/settings.ts';
import { t } from '#main/lib/desktop/language.ts';
import { windowManager } from '#main/lib/desktop/window-manager.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { getDesktopPresence } from '../desktop-presence.ts';
import { desktopNotificationsEnabledSetting } from './notification-setting.ts';

/** Notifies the user that somebody asks to write to the agent. A window in front says so by itself. */
export function notifyOfPairingRequest(senderName: string, scope: LocalIdentityScope): void {
  if (windowManager.getMainWorkspaceWindow()?.isFocused) return;
  if (!getSetting(desktopNotificationsEnabledSetting)) return;
  const title = t('channels.newRequest', { name: senderName });
  const request = { title, body: '', silent: false };
  const activation = { settingsPage: 'im-channels', scope };
  getDesktopPresence().notifications.showTaskSystemNotification(request, activation);
}
