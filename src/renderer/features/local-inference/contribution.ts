import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { LocalModelNotice, NewTaskLocalModel } from './conversation-slots.tsx';
import { LocalModelDialogHost } from './dialog-host.tsx';

/** The model on this device runs on Windows only. */
export const hasLocalModel = /^win/i.test(navigator.platform);

export const localModelContribution: WorkbenchContribution = {
  id: 'workbench.contrib.local-inference',
  render: {
    'global-dialogs': LocalModelDialogHost,
    'above-composer': LocalModelNotice,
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
