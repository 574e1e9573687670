import { lazy } from 'react';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { TaskSounds } from './task-sounds.ts';

export const soundsContribution: WorkbenchContribution = {
  id: 'workbench.contrib.sounds',
  render: { 'global-dialogs': TaskSounds },
  settingsSections: [
    {
      id: 'sounds',
      page: 'preferences',
      settings: ['sounds.setting'],
      component: lazy(() => import('./sound-section.tsx')),
    },
  ],
};
