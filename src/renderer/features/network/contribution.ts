import { Network } from 'lucide-react';
import { lazy } from 'react';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';

export const networkContribution: WorkbenchContribution = {
  id: 'workbench.contrib.network',
  settingsPages: [
    {
      id: 'network',
      group: 'system',
      title: 'settings.network',
      icon: Network,
      component: lazy(() => import('./network-page.tsx')),
    },
  ],
};
