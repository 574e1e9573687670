import { Plug } from 'lucide-react';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';

export const connectorsContribution: WorkbenchContribution = {
  id: 'workbench.contrib.connectors',
  sidebarEntries: [{ view: { type: 'connectors' }, title: 'connectors.title', icon: Plug }],
  views: { connectors: lazyWithTexts(() => import('./connectors-view.tsx')) },
};
