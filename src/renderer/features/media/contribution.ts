import { lazy } from 'react';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';

export const mediaContribution: WorkbenchContribution = {
  id: 'workbench.contrib.media',
  settingsSections: [
    { id: 'media', page: 'models', component: lazy(() => import('./media-section.tsx')) },
  ],
};
