import { CalendarClock } from 'lucide-react';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';

export const scheduledTasksContribution: WorkbenchContribution = {
  id: 'workbench.contrib.scheduledTasks',
  sidebarEntries: [{ view: { type: 'cron' }, title: 'cron.title', icon: CalendarClock }],
  views: { cron: lazyWithTexts(() => import('./scheduled-tasks-view.tsx')) },
};
