import { SlidersHorizontal } from 'lucide-react';
import { lazy } from 'react';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';

export const settingsContribution: WorkbenchContribution = {
  id: 'workbench.contrib.settings',
  activate: () =>
    commandRegistry.register(
      RENDERER_COMMANDS.SETTINGS_OPEN,
      (page?: string) => mainNavigation.navigate({ type: 'settings', page }),
      { title: 'settings.title', shortcut: 'mod+,' },
    ),
  views: { settings: lazy(() => import('./settings-view.tsx')) },
  settingsPages: [
    {
      id: 'preferences',
      title: 'settings.general',
      icon: SlidersHorizontal,
      component: lazy(() => import('./general-page.tsx')),
    },
  ],
};
