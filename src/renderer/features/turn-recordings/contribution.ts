import { Bug } from 'lucide-react';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { ShownAnswers } from './shown-answers.ts';

export const turnRecordingsContribution: WorkbenchContribution = {
  id: 'workbench.contrib.turnRecordings',
  render: { 'global-dialogs': ShownAnswers },
  settingsPages: [
    {
      id: 'recordings',
      group: 'advanced',
      title: 'recordings.title',
      icon: Bug,
      component: lazyWithTexts(() => import('./recordings-page.tsx')),
    },
  ],
};
