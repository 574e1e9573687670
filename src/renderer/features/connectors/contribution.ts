import { Plug, Puzzle, SquareTerminal } from 'lucide-react';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { useToolItems } from './command-line/use-tool-items.ts';
import { LinkedConnectors } from './links/linked-connectors.tsx';

export const connectorsContribution: WorkbenchContribution = {
  id: 'workbench.contrib.connectors',
  /** The entry for everything that can be added. Its page leads from one kind to the others. */
  sidebarEntries: [
    {
      view: { type: 'connectors' },
      profileId: 'extensions',
      title: 'extensions.title',
      icon: Puzzle,
      relatedViews: ['office-apps', 'skills', 'plugins', 'workbench-market'],
    },
    { view: { type: 'connectors' }, title: 'connectors.title', icon: Plug, isPart: true },
  ],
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
