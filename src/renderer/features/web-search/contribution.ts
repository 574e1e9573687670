import { TextSearch } from 'lucide-react';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';

export const webSearchContribution: WorkbenchContribution = {
  id: 'workbench.contrib.web-search',
  settingsPages: [
    {
      id: 'web-search',
      group: 'extensions',
      title: 'webSearch.title',
      icon: TextSearch,
      component: lazyWithTexts(() => import('./web-search-page.tsx')),
    },
  ],
};
