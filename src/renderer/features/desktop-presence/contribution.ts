import { lazy } from 'react';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { DesktopPresence } from './desktop-presence.ts';

export const desktopPresenceContribution: WorkbenchContribution = {
  id: 'workbench.contrib.desktopPresence',
  render: { 'global-dialogs': DesktopPresence },
  settingsSections: [
    {
      id: 'notifications',
      page: 'preferences',
      settings: ['notifications.setting'],
      component: lazy(() => import('./notification-section.tsx')),
    },
  ],
};
