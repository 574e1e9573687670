import { Puzzle } from 'lucide-react';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';

export const pluginsContribution: WorkbenchContribution = {
  id: 'workbench.contrib.plugins',
  sidebarEntries: [
    { view: { type: 'plugins' }, title: 'plugins.title', icon: Puzzle, isPart: true },
  ],
  views: { plugins: lazyWithTexts(() => import('./plugins-view.tsx')) },
};
