import { CalendarClock } from 'lucide-react';
import { lazy } from 'react';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';

export const scheduledTasksContribution: WorkbenchContribution = {
  id: 'workbench.contrib.scheduledTasks',
  sidebarEntries: [{ view: { type: 'cron' }, title: 'cron.title', icon: CalendarClock }],
  views: { cron: lazy(() => import('./scheduled-tasks-view.tsx')) },
};
