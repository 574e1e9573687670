import { Bell } from 'lucide-react';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { notificationCenterFlag } from '#shared/notification-center/flag.ts';
import { NotificationPopupHost, UnreadItem } from './unread-item.tsx';

export const notificationCenterContribution: WorkbenchContribution = {
  id: 'workbench.contrib.notificationCenter',
  render: { 'sidebar-header': UnreadItem, 'global-dialogs': NotificationPopupHost },
  sidebarEntries: [
    {
      view: { type: 'notifications' },
      title: 'notificationCenter.title',
      icon: Bell,
      isSecondary: true,
      flag: notificationCenterFlag,
    },
  ],
  views: { notifications: lazyWithTexts(() => import('./notifications-view.tsx')) },
};
