import { Plug } from 'lucide-react';
import { lazy } from 'react';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';

export const connectorsContribution: WorkbenchContribution = {
  id: 'workbench.contrib.connectors',
  settingsSections: [
    {
      id: 'computer-use',
      page: 'connectors',
      component: lazy(() => import('./computer-use-section.tsx')),
    },
  ],
  settingsPages: [
    {
      id: 'connectors',
      group: 'extensions',
      title: 'connectors.title',
      icon: Plug,
      component: lazy(() => import('./connectors-page.tsx')),
    },
  ],
};
