import { Bug } from 'lucide-react';
import { lazy } from 'react';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { ShownAnswers } from './shown-answers.ts';

export const turnRecordingsContribution: WorkbenchContribution = {
  id: 'workbench.contrib.turnRecordings',
  render: { 'global-dialogs': ShownAnswers },
  settingsPages: [
    {
      id: 'recordings',
      group: 'system',
      title: 'recordings.title',
      icon: Bug,
      component: lazy(() => import('./recordings-page.tsx')),
    },
  ],
};
