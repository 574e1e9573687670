import { ChartColumn } from 'lucide-react';
import { lazy } from 'react';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { BUSINESS_DASHBOARD_ID } from '#shared/dashboards/business-dashboard.ts';
import { ecommerceModeId } from '#shared/industry-editions/ecommerce.ts';

export const dashboardsContribution: WorkbenchContribution = {
  id: 'workbench.contrib.dashboards',
  sidebarEntries: [
    {
      view: { type: 'dashboards' },
      profileId: BUSINESS_DASHBOARD_ID,
      title: 'dashboards.title',
      icon: ChartColumn,
      appModeId: ecommerceModeId,
    },
  ],
  views: { dashboards: lazyWithTexts(() => import('./dashboards-view.tsx')) },
  panelTabs: [
    {
      kind: 'dashboard',
      title: 'dashboards.one',
      icon: ChartColumn,
      component: lazyWithTexts(() => import('./dashboard-tab.tsx')),
      companion: lazy(() => import('./dashboard-companion.tsx')),
    },
  ],
};
