import { File } from 'lucide-react';
import { iconOfFile } from '#renderer/platform/design/file-icon.tsx';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { backgroundFileTabKind, computerFileTabKind } from './file-tabs.ts';

export const cloudTasksContribution: WorkbenchContribution = {
  id: 'workbench.contrib.cloudTasks',
  views: { 'background-task': lazyWithTexts(() => import('./background-task-view.tsx')) },
  panelTabs: [
    {
      kind: backgroundFileTabKind,
      title: 'viewer.file',
      icon: File,
      iconOf: ({ title = '' }) => iconOfFile(title),
      tasks: 'background',
      component: lazyWithTexts(() => import('./background-file-tab.tsx')),
    },
    {
      kind: computerFileTabKind,
      title: 'viewer.file',
      icon: File,
      iconOf: ({ id }) => iconOfFile(id),
      tasks: 'background',
      component: lazyWithTexts(() => import('./computer-file-tab.tsx')),
    },
  ],
};
