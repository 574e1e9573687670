import {
  CircleUserRound,
  Cpu,
  Info,
  Keyboard,
  Network,
  Shield,
  SlidersHorizontal,
} from 'lucide-react';
import { lazy } from 'react';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';

const SettingsView = lazy(() => import('./settings-view.tsx'));

export const settingsContribution: WorkbenchContribution = {
  id: 'workbench.contrib.settings',
  activate: () =>
    commandRegistry.register(
      RENDERER_COMMANDS.SETTINGS_OPEN,
      (page?: string) => mainNavigation.navigate({ type: 'settings', page }),
      { title: 'settings.title', shortcut: 'mod+,' },
    ),
  views: { settings: SettingsView, connectors: SettingsView, skills: SettingsView },
  settingsPages: [
    {
      id: 'preferences',
      title: 'settings.general',
      icon: SlidersHorizontal,
      component: lazy(() => import('./general-page.tsx')),
    },
    {
      id: 'profile',
      title: 'settings.account',
      icon: CircleUserRound,
      component: lazy(() => import('./account-page.tsx')),
    },
    {
      id: 'models',
      title: 'settings.models',
      icon: Cpu,
      component: lazy(() => import('./models-page.tsx')),
    },
    {
      id: 'permissions',
      title: 'settings.permissions',
      icon: Shield,
      component: lazy(() => import('./permissions-page.tsx')),
    },
  ],
};

/** The pages that come after those of all other features. */
export const aboutContribution: WorkbenchContribution = {
  id: 'workbench.contrib.about',
  settingsPages: [
    {
      id: 'keyboard',
      title: 'settings.keyboard',
      icon: Keyboard,
      component: lazy(() => import('./keyboard-page.tsx')),
    },
    {
      id: 'network',
      title: 'settings.network',
      icon: Network,
      component: lazy(() => import('./network-page.tsx')),
    },
    {
      id: 'about',
      title: 'settings.about',
      icon: Info,
      component: lazy(() => import('./about-page.tsx')),
    },
  ],
};
