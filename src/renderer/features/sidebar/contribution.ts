import { lazy } from 'react';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { SidebarList } from './sidebar-list.tsx';

const PutAwayView = lazy(() => import('./put-away-view.tsx'));

export const sidebarContribution: WorkbenchContribution = {
  id: 'workbench.contrib.sidebar',
  render: { sidebar: SidebarList },
  views: { archive: PutAwayView, trash: PutAwayView },
};
