import { Globe } from 'lucide-react';
import { lazy } from 'react';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';

export const pagesContribution: WorkbenchContribution = {
  id: 'workbench.contrib.pages',
  sidebarEntries: [
    { view: { type: 'pages' }, title: 'pages.title', icon: Globe, flag: 'pagesEnabled' },
  ],
  views: { pages: lazy(() => import('./pages-view.tsx')) },
  confirmationCards: [
    {
      presentation: 'pages-publish-access-control',
      component: lazy(() => import('./publish-card.tsx')),
    },
  ],
};
