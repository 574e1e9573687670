import { TextSearch } from 'lucide-react';
import { lazy } from 'react';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';

export const webSearchContribution: WorkbenchContribution = {
  id: 'workbench.contrib.web-search',
  settingsPages: [
    {
      id: 'web-search',
      group: 'extensions',
      title: 'webSearch.title',
      icon: TextSearch,
      component: lazy(() => import('./web-search-page.tsx')),
    },
  ],
};
