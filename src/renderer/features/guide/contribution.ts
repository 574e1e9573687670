import { CircleQuestionMark } from 'lucide-react';
import { lazy } from 'react';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';

export const guideContribution: WorkbenchContribution = {
  id: 'workbench.contrib.guide',
  /** The search finds it. */
  sidebarEntries: [
    { view: { type: 'guide' }, title: 'guide.title', icon: CircleQuestionMark, isPart: true },
  ],
  views: { guide: lazy(() => import('./guide-view.tsx')) },
};
