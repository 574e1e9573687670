import {
  CircleUserRound,
  FlaskConical,
  Info,
  Keyboard,
  Mic,
  ScanLine,
  Shield,
  Zap,
  SlidersHorizontal,
  SquareTerminal,
} from 'lucide-react';
import { lazy } from 'react';
import { isMac } from '#renderer/platform/design/key-hint.tsx';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { DiskImageWarning } from './disk-image-warning.tsx';
import {
  DeveloperSettingsPage,
  ExperimentalSettingsPage,
  QuickPickSettingsPage,
  VoiceInputSettingsPage,
  ZuvadezSettingsPage,
} from './feature-pages.tsx';

const macSections = [
  {
    id: 'system-permissions',
    page: 'permissions',
    component: lazyWithTexts(() => import('./system-permissions-page.tsx')),
  },
];

export const settingsContribution: WorkbenchContribution = {
  id: 'workbench.contrib.settings',
  activate() {
    const open = (page?: string) => mainNavigation.navigate({ type: 'settings', page });
    return commandRegistry.register(RENDERER_COMMANDS.SETTINGS_OPEN, open, {
      title: 'settings.title',
      shortcut: 'mod+,',
    });
  },
  render: { 'global-dialogs': DiskImageWarning },
  views: { settings: lazyWithTexts(() => import('./settings-view.tsx')) },
  settingsSections: [
    {
      id: 'user-hooks',
      page: 'developer',
      settings: ['settings.permissions.hooks'],
      component: lazyWithTexts(() => import('./user-hooks-row.tsx')),
    },
    ...(isMac ? macSections : []),
  ],
  settingsPages: [
    {
      id: 'preferences',
      group: 'personal',
      title: 'settings.general',
      icon: SlidersHorizontal,
      settings: [
        'settings.theme',
        'preferences.language.label',
        'settings.font',
        'settings.taskFolder',
        'settings.autoLaunch',
        'settings.closeWindow',
      ],
      keywords: {
        'settings.theme': 'settings.theme.keywords',
        'settings.font': 'settings.font.keywords',
        'settings.autoLaunch': 'settings.autoLaunch.keywords',
      },
      component: lazyWithTexts(() => import('./general-page.tsx')),
    },
    {
      id: 'keyboard',
      group: 'advanced',
      title: 'settings.keyboard',
      icon: Keyboard,
      component: lazyWithTexts(() => import('./keyboard-page.tsx')),
    },
    {
      id: 'quick-pick',
      group: 'personal',
      title: 'quickpick.title',
      icon: Zap,
      component: QuickPickSettingsPage,
      needsSections: true,
    },
    {
      id: 'voice-input',
      group: 'personal',
      title: 'voiceInput.title',
      icon: Mic,
      component: VoiceInputSettingsPage,
      needsSections: true,
    },
    {
      id: 'screen-capture',
      group: 'personal',
      title: 'zuvadez.title',
      icon: ScanLine,
      component: ZuvadezSettingsPage,
      needsSections: true,
    },
    {
      id: 'profile',
      group: 'personal',
      title: 'settings.account',
      settings: ['auth.rename.title', 'auth.signOut'],
      keywords: { 'auth.signOut': 'auth.signOut.keywords' },
      icon: CircleUserRound,
      component: lazy(() => import('./account-page.tsx')),
    },
    {
      id: 'permissions',
      group: 'agent',
      title: 'settings.permissions',
      keywords: { 'settings.permissions': 'settings.permissions.keywords' },
      icon: Shield,
      component: lazyWithTexts(() => import('./permissions-page.tsx')),
    },
    {
      id: 'experimental',
      group: 'system',
      title: 'experimental.title',
      icon: FlaskConical,
      component: ExperimentalSettingsPage,
      needsSections: true,
    },
    {
      id: 'developer',
      group: 'advanced',
      title: 'settings.developer',
      icon: SquareTerminal,
      component: DeveloperSettingsPage,
      needsSections: true,
    },
    {
      id: 'about',
      group: 'system',
      title: 'settings.about',
      settings: ['settings.about.data', 'settings.about.logs'],
      keywords: {
        'settings.about': 'settings.about.keywords',
        'settings.about.data': 'settings.about.data.keywords',
        'updates.check': 'updates.keywords',
      },
      icon: Info,
      component: lazyWithTexts(() => import('./about-page.tsx')),
    },
  ],
};
