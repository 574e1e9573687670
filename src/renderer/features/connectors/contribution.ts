import { Plug, SquareTerminal } from 'lucide-react';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { useToolItems } from './command-line/use-tool-items.ts';
import { LinkedConnectors } from './links/linked-connectors.tsx';

export const connectorsContribution: WorkbenchContribution = {
  id: 'workbench.contrib.connectors',
  sidebarEntries: [{ view: { type: 'connectors' }, title: 'connectors.title', icon: Plug }],
  composerSections: [
    {
      id: 'command-line-tools',
      title: 'commandTools.title',
      icon: SquareTerminal,
      menus: ['mention', 'plus'],
      useItems: useToolItems,
    },
  ],
  render: {
    'connector-market': lazyWithTexts(() => import('./market/market-tab.tsx')),
    'global-dialogs': LinkedConnectors,
  },
  views: { connectors: lazyWithTexts(() => import('./connectors-view.tsx')) },
};
