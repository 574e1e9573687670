import { BookOpenText } from 'lucide-react';
import { lazy } from 'react';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { useSkillItems } from '#renderer/platform/skills/use-skill-items.ts';

export const skillsContribution: WorkbenchContribution = {
  id: 'workbench.contrib.skills',
  settingsPages: [
    {
      id: 'skills',
      group: 'extensions',
      title: 'skills.title',
      icon: BookOpenText,
      component: lazy(() => import('./skills-page.tsx')),
    },
  ],
  composerSections: [
    {
      id: 'skills',
      title: 'skills.title',
      icon: BookOpenText,
      menus: ['slash', 'plus'],
      useItems: useSkillItems,
    },
  ],
};
