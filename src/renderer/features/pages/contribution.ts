import { Globe } from 'lucide-react';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { pagesFlag } from '#shared/pages/flag.ts';

export const pagesContribution: WorkbenchContribution = {
  id: 'workbench.contrib.pages',
  sidebarEntries: [
    {
      view: { type: 'pages' },
      title: 'pages.title',
      icon: Globe,
      isSecondary: true,
      flag: pagesFlag,
    },
  ],
  views: { pages: lazyWithTexts(() => import('./pages-view.tsx')) },
  confirmationCards: [
    {
      presentation: 'pages-publish-access-control',
      component: lazyWithTexts(() => import('./publish-card.tsx')),
    },
  ],
};
