import {
  APP_UPDATE_IPC,
  NOTIFICATION_PERMISSION_GUIDANCE_CHANNEL,
  NOTIFICATION_PERMISSION_IPC,
} from '#shared/desktop-api/channels.ts';
import type { Bridge } from '../bridge.ts';

export function createQuickPickDesktopApi(bridge: Bridge) {
  return {
    quickPickHide: bridge.request('quickpick:hide'),
    quickPickOpenTask: bridge.request('quickpick:open-main-with-task'),
    quickPickSetContentHeight: bridge.request('quickpick:set-content-height'),
    onQuickPickShow: bridge.event('quickpick:shown'),
    onQuickPickNavigate: bridge.event('quickpick:navigate'),
  };
}

export function createTrayDesktopApi(bridge: Bridge) {
  return {
    readyTrayNavigation: bridge.message('tray:navigation-ready'),
    updateTrayPendingChats: bridge.message('tray:update-pending-chats'),
    refreshTrayMenu: bridge.message('tray:refresh-menu'),
    onTrayOpenChat: bridge.event('tray:open-chat'),
    updateTrayUnseenTasks: bridge.message('tray:update-unseen-tasks'),
  };
}

export function createAppUpdateDesktopApi(bridge: Bridge) {
  return {
    checkForUpdates: bridge.request(APP_UPDATE_IPC.CHECK),
    runMenuStyleUpdateCheck: bridge.request(APP_UPDATE_IPC.MENU_STYLE_CHECK),
    downloadUpdate: bridge.request(APP_UPDATE_IPC.DOWNLOAD),
    installUpdate: bridge.request(APP_UPDATE_IPC.INSTALL),
    deferCurrentUpdate: bridge.request(APP_UPDATE_IPC.DEFER),
    revealInstallerPackage: bridge.request(APP_UPDATE_IPC.REVEAL_INSTALLER),
    getUpdateServiceState: bridge.request(APP_UPDATE_IPC.GET_SERVICE_STATE),
    fetchReleaseNotesDebug: bridge.request(APP_UPDATE_IPC.DEBUG_FETCH_RELEASE_NOTES),
    simulateUpdate: bridge.request(APP_UPDATE_IPC.DEBUG_SIMULATE_UPDATE),
    debugSimulateUpdateInstallRestart: bridge.request(
      APP_UPDATE_IPC.DEBUG_SIMULATE_INSTALL_RESTART,
    ),
    onUpdateStateChanged: bridge.event(APP_UPDATE_IPC.STATE_CHANGED),
  };
}

export function createNotificationPermissionDesktopApi(bridge: Bridge) {
  return {
    getNotificationPermissionStatus: bridge.request(NOTIFICATION_PERMISSION_IPC.status),
    openNotificationSystemSettings: bridge.request(NOTIFICATION_PERMISSION_IPC.openSettings),
    dismissNotificationPermissionGuidance: bridge.request(NOTIFICATION_PERMISSION_IPC.dismiss),
    onNotificationPermissionGuidance: bridge.event(NOTIFICATION_PERMISSION_GUIDANCE_CHANNEL),
  };
}
