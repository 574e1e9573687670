import { PanelsTopLeft } from 'lucide-react';
import { lazy } from 'react';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { workbenchTabKind, workbenchTabsAtom } from './view-tabs.ts';

/** Shows the workbench packages, and their pages beside a conversation. */
export const workbenchesContribution: WorkbenchContribution = {
  id: 'workbench.contrib.workbenches',
  render: {
    'new-task-menus': lazy(() => import('./workbench-menu.tsx')),
    'task-menus': lazy(() => import('./task-workbench-menu.tsx')),
    'workbench-intro': lazyWithTexts(() => import('./workbench-intro.tsx')),
    'workbench-list': lazyWithTexts(() => import('./workbench-list.tsx')),
  },
  views: { 'workbench-market': lazyWithTexts(() => import('./workbench-market-view.tsx')) },
  panelTabs: [
    {
      kind: workbenchTabKind,
      title: 'workbenchView.title',
      icon: PanelsTopLeft,
      newTabs: workbenchTabsAtom,
      component: lazyWithTexts(() => import('./workbench-tab.tsx')),
      companion: lazy(() => import('./workbench-tabs-companion.ts')),
    },
  ],
};
