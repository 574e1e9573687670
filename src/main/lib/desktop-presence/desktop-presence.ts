import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { onIdentityChanged } from '#main/auth/identity/follow-identity.ts';
import { isIdentityHostScopeCurrent } from '#main/auth/identity/host-scope.ts';
import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import { agentTurnEventStream } from '#main/lib/chat-sessions/turn-events/agent-turn-event-stream.ts';
import { getSetting } from '#main/lib/data/settings/settings.ts';
import { deeplinkRoutes } from '#main/lib/desktop/deep-links/deep-links.ts';
import { desktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import { getLanguage, t } from '#main/lib/desktop/language.ts';
import {
  createNotificationDisplay,
  windowsNotificationHelper,
} from '#main/lib/desktop/notifications/notification-display.ts';
import { taskNotificationsGate } from '#main/lib/desktop/notifications/task-notifications-gate.ts';
import { TaskReceivers } from '#main/lib/desktop/notifications/task-receivers.ts';
import { TaskSystemNotifications } from '#main/lib/desktop/notifications/task-system-notifications.ts';
import { requestAppQuit } from '#main/lib/desktop/relaunch.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { ApplicationBadge } from '#main/lib/desktop/unread/badge/application-badge.ts';
import { createUnreadBadge } from '#main/lib/desktop/unread/badge/create-badge.ts';
import { bringToFront, windowManager } from '#main/lib/desktop/window-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { runtimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { runProgram } from '#main/lib/system/run-program.ts';
import {
  IS_LOCAL_IDENTITY_DESKTOP_NOTIFICATIONS_ENABLED,
  IS_LOCAL_IDENTITY_PHASE1A,
} from '#shared/identity-phase.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { resolveProductDisplayName } from '#shared/profile/product.ts';
import { authorizeDesktopChat, captureDesktopIdentityScope } from './desktop-identity.ts';
import { desktopNotificationsEnabledSetting } from './notifications/notification-setting.ts';
import { type TaskActivation, TaskNotifier } from './notifications/task-notifier.ts';
import { findVisibleTask, readDesktopChats, readDesktopRecentChats } from './tray/recent-chats.ts';
import { TrayNotificationManager } from './tray/tray-notification-manager.ts';
import { otherDeviceTasks } from './tray/other-device-tasks.ts';
import { TrayService } from './tray/tray-service.ts';

/** What a click on a notification opens. */
type Activation =
  | TaskActivation
  | { backgroundTaskId: string; scope: LocalIdentityScope }
  | { settingsPage: string; scope: LocalIdentityScope };

/** A task in the background that needs the user. */
interface BackgroundTaskNotice {
  taskId: string;
  title: string;
  reason: 'finished' | 'failed' | 'waiting';
}

type DesktopPresence = ReturnType<typeof createDesktopPresence>;

let presence: DesktopPresence | undefined;

/** Returns the services that keep the application present while its window is closed or behind others. */
export function getDesktopPresence(): DesktopPresence {
  presence ??= createDesktopPresence();
  return presence;
}

function createDesktopPresence() {
  const shell = getShell();
  const log = createCategoryLogger('DesktopPresence');
  let unreadCount = 0;
  const getTitle = (): string => {
    const name = resolveProductDisplayName(getLanguage());
    return unreadCount === 0 ? name : t('tray.unread', { name, count: unreadCount });
  };
  const badge = new ApplicationBadge({
    controller: createUnreadBadge({
      tray: shell.tray,
      platform: process.platform,
      onApplied: (count) => {
        if (count === unreadCount) return;
        unreadCount = count;
        tray.refreshTitle();
      },
    }),
    getOwner: () => windowManager.getMainWorkspaceWindow(),
    platform: process.platform,
    log,
  });
  const tray: TrayService = new TrayService({
    tray: shell.tray,
    readIcon: () => readFile(path.join(applicationDirectory(), 'resources/icons/tray.png')),
    getTitle,
    t,
    platform: process.platform,
    identity: {
      isIdentityMode: IS_LOCAL_IDENTITY_PHASE1A,
      areDesktopNotificationsEnabled: IS_LOCAL_IDENTITY_DESKTOP_NOTIFICATIONS_ENABLED,
      authorizeDesktopChat,
      captureDesktopIdentityScope,
      onStatusChanged: (listener) => onIdentityChanged(getAuthManagerV2(), listener),
    },
    chats: { readRecent: readDesktopRecentChats, readByIds: readDesktopChats },
    metadata: otherDeviceTasks,
    marks: new TrayNotificationManager({
      ipc: desktopApiIpc,
      clearBadge: () => badge.clear(),
      platform: process.platform,
      log,
    }),
    bringToFront,
    requestAppQuit,
    log,
  });
  const receivers = new TaskReceivers<LocalIdentityScope>({
    getScope: captureDesktopIdentityScope,
    isSameScope: isSameIdentityScope,
    getWindows: () => windowManager.getAll(),
    getMainWindow: () => windowManager.getMainWindow(),
    now: Date.now,
  });
  const notifications = createNotifications(tray, receivers, log);
  const isEnabled = (): boolean =>
    getSetting(desktopNotificationsEnabledSetting) && taskNotificationsGate.get();
  const notifier = new TaskNotifier({
    turnEvents: agentTurnEventStream,
    interactions: runtimeInteractionCoordinator,
    isRunning: (subChatId) => getChatSessions().sessions.getRunningTurn(subChatId) !== undefined,
    findTask: findVisibleTask,
    isEnabled,
    isViewed: (scope, target) => receivers.isViewed(undefined, scope, target),
    show: (request, activation) => notifications.showTaskSystemNotification(request, activation),
    t,
    log,
  });
  /** Notifies of a task in the background, unless the user is looking at it. */
  const notifyOfBackgroundTask = ({ taskId, title, reason }: BackgroundTaskNotice): void => {
    const scope = captureDesktopIdentityScope();
    if (!scope || !isEnabled() || receivers.isViewed(taskId, scope)) return;
    notifications.showTaskSystemNotification(
      { title: title || t('sidebar.untitled'), body: t(`notification.${reason}`), silent: false },
      { backgroundTaskId: taskId, scope },
    );
  };
  return { tray, badge, receivers, notifications, notifier, notifyOfBackgroundTask };
}

/** Creates the system's notifications, which open what they are about. */
function createNotifications(
  tray: TrayService,
  receivers: TaskReceivers<LocalIdentityScope>,
  log: CategoryLogger,
): TaskSystemNotifications<Activation> {
  return new TaskSystemNotifications<Activation>({
    display: createNotificationDisplay({
      notifications: getShell().notifications,
      runProgram,
      helperPath: windowsNotificationHelper(),
      platform: process.platform,
    }),
    open: ({ scope, ...target }) => {
      const { pausedScope } = getAuthManagerV2().getLocalIdentityStatus();
      // Somebody whose sign-in has expired since gets the sign-in page.
      if (pausedScope && isSameIdentityScope(pausedScope, scope))
        void tray.showOrCreateMainWindow();
      if (!isIdentityHostScopeCurrent(scope)) return;
      if ('chatId' in target) void tray.openIdentityChat(target);
      else void deeplinkRoutes.deliverNotificationClick('', target, scope);
    },
    onUnavailable: ({ title, body }, { scope, ...target }) => {
      if (!('settingsPage' in target)) receivers.receiver(scope)?.emit({ title, body, ...target });
    },
    log,
  });
}
