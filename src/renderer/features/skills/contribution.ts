import { BookOpenText } from 'lucide-react';
import { lazy } from 'react';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';

export const skillsContribution: WorkbenchContribution = {
  id: 'workbench.contrib.skills',
  settingsPages: [
    {
      id: 'skills',
      title: 'skills.title',
      icon: BookOpenText,
      component: lazy(() => import('./skills-page.tsx')),
    },
  ],
};
