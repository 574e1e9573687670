import { useEffect } from 'react';
import { useCloudTaskList } from '#renderer/platform/cloud-tasks/use-cloud-tasks.ts';
import { showErrorToast, toast } from '#renderer/platform/design/toast.tsx';
import { getDesktopApi } from '#renderer/platform/desktop/desktop-api.ts';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import type { PageSession } from '#renderer/platform/identity/page-session.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { createPageLogger } from '#renderer/platform/logging/page-logger.ts';
import type { SidebarStore } from '#renderer/platform/tasks/sidebar-store.ts';
import { useSidebarStore } from '#renderer/platform/tasks/use-sidebar.ts';
import { viewedConversation } from '#renderer/platform/tasks/viewed-conversation.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { HOST_RENDERER_COMMANDS } from '#shared/desktop-api/presence.ts';
import { isSameIdentityScope } from '#shared/identity.ts';
import { summarizeTasks } from './task-summary.ts';

const log = createPageLogger('DesktopPresence');

/** The main process forgets after 15 seconds what a page shows. */
const reportIntervalMs = 10_000;

/** Connects the window with the tray, the system's notifications and the application's icon. */
export function DesktopPresence(): null {
  const session = usePageSession();
  const sidebar = useSidebarStore();
  useEffect(guideToPermission, []);
  useEffect(() => followTray(session), [session]);
  useEffect(() => reportView(session), [session]);
  const inBackground = useCloudTaskList()?.tasks.filter(({ unreadCount }) => unreadCount > 0);
  const moreUnread = inBackground?.length ?? 0;
  useEffect(() => reportTasks(session, sidebar, moreUnread), [session, sidebar, moreUnread]);
  return null;
}

/** Leads the user to the settings of macOS if those hold back the notifications. */
function guideToPermission(): Dispose | undefined {
  const desktop = getDesktopApi();
  return desktop.onNotificationPermissionGuidance?.(() => {
    toast(t('notifications.refused'), {
      id: 'notification-permission',
      duration: Infinity,
      closeButton: true,
      action: {
        label: t('notifications.openSettings'),
        onClick: () => void desktop.openNotificationSystemSettings?.().catch(showErrorToast),
      },
      onDismiss: () => void desktop.dismissNotificationPermissionGuidance?.().catch(showErrorToast),
    });
  });
}

/** Opens what the user has chosen outside the window. */
function followTray(session: PageSession): Dispose {
  const openChat = (chatId: string, subChatId?: string): void => {
    mainNavigation.navigate({ type: 'chat', chatId, subChatId });
  };
  const disposals = [
    getDesktopApi().onTrayOpenChat?.((target) => {
      if (!session.isCurrent()) return;
      if (typeof target === 'string') openChat(target);
      else if ('chatId' in target && isSameIdentityScope(target.identityScope, session.scope)) {
        openChat(target.chatId, target.subChatId);
      } else if ('metadataToken' in target) {
        mainNavigation.navigate({ type: 'background-task', taskId: target.metadataToken });
      }
    }),
    session.onDesktopEvent('onHostCommand', ({ id }) => {
      if (id !== HOST_RENDERER_COMMANDS.CHAT_NEW) return;
      commandRegistry.execute(RENDERER_COMMANDS.TASK_NEW).catch(showErrorToast);
    }),
    session.onDesktopEvent('onTaskNotification', ({ title, body, ...target }) => {
      const onClick = (): void => {
        if ('chatId' in target) openChat(target.chatId, target.subChatId);
        else mainNavigation.navigate({ type: 'background-task', taskId: target.backgroundTaskId });
      };
      toast(title, { description: body, action: { label: t('notifications.open'), onClick } });
    }),
  ];
  getDesktopApi().readyTrayNavigation?.(session.scope);
  return () => disposals.forEach((dispose) => dispose?.());
}

/** Tells the main process which conversation is in view, so that it does not notify of it. */
function reportView(session: PageSession): Dispose {
  const report = (): void => {
    const viewed = viewedConversation.getCurrent();
    const { isCovered } = viewedConversation;
    const ids =
      viewed && 'sessionId' in viewed
        ? { viewedSessionId: viewed.sessionId }
        : { viewedLocalChatId: viewed?.chatId, viewedLocalSubChatId: viewed?.subChatId };
    session.rpc.desktopPresence.reportView.mutate({ ...ids, isCovered }).catch((error: unknown) => {
      if (session.isCurrent()) log.warn('Failed to report the view', { error: String(error) });
    });
  };
  // Without the focus, a task does not count as viewed anyway.
  const renew = (): void => {
    if (document.hasFocus() && viewedConversation.getCurrent()) report();
  };
  report();
  const stop = viewedConversation.subscribe(report);
  window.addEventListener('focus', report);
  const timer = setInterval(renew, reportIntervalMs);
  return () => {
    stop();
    window.removeEventListener('focus', report);
    clearInterval(timer);
  };
}

/** Keeps the tray's menu and the number at the icon up to date. The sidebar's store does not count `moreUnread`. */
function reportTasks(session: PageSession, sidebar: SidebarStore, moreUnread: number): Dispose {
  const { rpc, scope } = session;
  let sent: Partial<Record<'pending' | 'recent' | 'unread', string>> = {};
  const isNew = (name: keyof typeof sent, value: string): boolean => {
    const hasChanged = sent[name] !== value;
    sent = { ...sent, [name]: value };
    return hasChanged;
  };
  const report = (): void => {
    const content = sidebar.getContent();
    if (!content) return;
    const desktop = getDesktopApi();
    const { pendingChatIds, unreadCount, recentKey } = summarizeTasks(content);
    const count = unreadCount + moreUnread;
    if (isNew('pending', pendingChatIds.join())) {
      desktop.updateTrayPendingChats?.(pendingChatIds, scope);
    }
    if (isNew('recent', recentKey)) desktop.refreshTrayMenu?.(scope);
    if (!isNew('unread', String(count))) return;
    rpc.desktopPresence.reportUnreadCount.mutate({ count }).catch((error: unknown) => {
      sent = { ...sent, unread: undefined };
      if (session.isCurrent())
        log.warn('Failed to report the unread tasks', { error: String(error) });
    });
  };
  report();
  return sidebar.subscribe(report);
}
