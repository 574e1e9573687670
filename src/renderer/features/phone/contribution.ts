import { Smartphone } from 'lucide-react';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';

const open = (isCurrent?: () => boolean) =>
  mainNavigation.navigate({ type: 'settings', page: 'phone' }, { isCurrent });

export const phoneContribution: WorkbenchContribution = {
  id: 'workbench.contrib.phone',
  activate: () => commandRegistry.register(RENDERER_COMMANDS.MOBILE_REMOTE_OPEN, open),
  settingsPages: [
    {
      id: 'phone',
      group: 'extensions',
      title: 'phone.title',
      icon: Smartphone,
      settings: ['phone.access', 'phone.devices'],
      keywords: { 'phone.title': 'phone.keywords' },
      component: lazyWithTexts(() => import('./phone-page.tsx')),
    },
  ],
};
