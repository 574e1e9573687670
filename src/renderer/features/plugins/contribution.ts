import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';

/** The sidebar has one entry for skills and plugins, which the skills contribute. */
export const pluginsContribution: WorkbenchContribution = {
  id: 'workbench.contrib.plugins',
  views: { plugins: lazyWithTexts(() => import('./plugins-view.tsx')) },
};
