import { Plug } from 'lucide-react';
import { lazy } from 'react';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';

export const connectorsContribution: WorkbenchContribution = {
  id: 'workbench.contrib.connectors',
  sidebarEntries: [{ view: { type: 'connectors' }, title: 'connectors.title', icon: Plug }],
  views: { connectors: lazy(() => import('./connectors-view.tsx')) },
};
