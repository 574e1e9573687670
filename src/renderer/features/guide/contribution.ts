import { lazy } from 'react';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';

export const guideContribution: WorkbenchContribution = {
  id: 'workbench.contrib.guide',
  views: { guide: lazy(() => import('./guide-view.tsx')) },
};
