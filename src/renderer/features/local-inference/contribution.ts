import { lazy } from 'react';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { LocalModelDialogHost } from './dialog-host.tsx';
import { NewTaskLocalModel } from './new-task-local-model.tsx';

/** The model on this device runs on Windows only. */
export const hasLocalModel = /^win/i.test(navigator.platform);

export const localModelContribution: WorkbenchContribution = {
  id: 'workbench.contrib.local-inference',
  render: {
    'global-dialogs': LocalModelDialogHost,
    'above-composer': lazy(() => import('./local-model-notice.tsx')),
    'new-task-menus': NewTaskLocalModel,
  },
  settingsSections: [
    {
      id: 'local-model',
      page: 'models',
      settings: ['localModel.title'],
      component: lazyWithTexts(() => import('./settings-section.tsx')),
    },
  ],
};
