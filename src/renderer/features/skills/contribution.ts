import { BookOpenText, SquareSlash } from 'lucide-react';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { useSkillItems } from '#renderer/platform/skills/use-skill-items.ts';
import { OrganisationChanges } from './organisation/organisation-changes.tsx';
import { useCommandItems } from './use-command-items.ts';

export const skillsContribution: WorkbenchContribution = {
  id: 'workbench.contrib.skills',
  sidebarEntries: [
    {
      view: { type: 'skills' },
      title: 'skills.title',
      icon: BookOpenText,
      relatedViews: ['plugins'],
      isPart: true,
    },
  ],
  render: { 'global-dialogs': OrganisationChanges },
  views: { skills: lazyWithTexts(() => import('./skills-view.tsx')) },
  composerSections: [
    {
      id: 'commands',
      title: 'skills.commands',
      icon: SquareSlash,
      menus: ['slash'],
      useItems: useCommandItems,
    },
    {
      id: 'skills',
      title: 'skills.title',
      icon: BookOpenText,
      menus: ['slash', 'plus'],
      useItems: useSkillItems,
    },
  ],
};
