import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';

export const mediaContribution: WorkbenchContribution = {
  id: 'workbench.contrib.media',
  settingsSections: [
    { id: 'media', page: 'models', component: lazyWithTexts(() => import('./media-section.tsx')) },
  ],
};
