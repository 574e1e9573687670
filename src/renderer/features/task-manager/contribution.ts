import { lazy } from 'react';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';

export const taskManagerContribution: WorkbenchContribution = {
  id: 'workbench.contrib.task-manager',
  settingsSections: [
    { id: 'task-manager', page: 'about', component: lazy(() => import('./open-section.tsx')) },
  ],
};
