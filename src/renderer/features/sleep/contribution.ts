import { lazy } from 'react';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { SleepNotice } from './sleep-notice.ts';

export const sleepContribution: WorkbenchContribution = {
  id: 'workbench.contrib.sleep',
  render: { 'global-dialogs': SleepNotice },
  settingsSections: [
    {
      id: 'sleep',
      page: 'preferences',
      settings: ['settings.preventSleep'],
      component: lazy(() => import('./prevent-sleep-section.tsx')),
    },
  ],
};
