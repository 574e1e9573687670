import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';

export const voiceContribution: WorkbenchContribution = {
  id: 'workbench.contrib.voice',
  settingsSections: [
    {
      id: 'voice-input',
      page: 'voice-input',
      component: lazyWithTexts(() => import('./voice-input-settings.tsx')),
    },
  ],
};
