import { Blocks } from 'lucide-react';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { appsFlag } from '#shared/apps/flags.ts';

export const appsContribution: WorkbenchContribution = {
  id: 'workbench.contrib.apps',
  sidebarEntries: [
    {
      view: { type: 'office-apps' },
      profileId: 'officeApps',
      title: 'apps.title',
      icon: Blocks,
      isPart: true,
      flag: appsFlag,
    },
  ],
  views: { 'office-apps': lazyWithTexts(() => import('./apps-view.tsx')) },
};
