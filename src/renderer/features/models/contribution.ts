import { getDefaultStore } from 'jotai';
import { Cpu } from 'lucide-react';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { modelDialogAtom, ModelDialogHost } from './model-dialog-host.tsx';

export const modelsContribution: WorkbenchContribution = {
  id: 'workbench.contrib.models',
  activate: () =>
    commandRegistry.register(
      RENDERER_COMMANDS.MODEL_ADD,
      (onSaved?: (modelKey: string) => void) => getDefaultStore().set(modelDialogAtom, { onSaved }),
      { title: 'customModels.add' },
    ),
  render: { 'global-dialogs': ModelDialogHost },
  settingsPages: [
    {
      id: 'models',
      group: 'agent',
      title: 'settings.models',
      keywords: { 'settings.models': 'settings.models.keywords' },
      icon: Cpu,
      component: lazyWithTexts(() => import('./models-page.tsx')),
    },
  ],
  settingsSections: [
    {
      id: 'engines',
      page: 'developer',
      settings: ['engines.title'],
      component: lazyWithTexts(() => import('./engine-list.tsx')),
    },
  ],
};
