import { Network } from 'lucide-react';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { SignInNetworkButton } from './sign-in-button.tsx';

export const networkContribution: WorkbenchContribution = {
  id: 'workbench.contrib.network',
  render: { 'sign-in': SignInNetworkButton },
  settingsPages: [
    {
      id: 'network',
      group: 'advanced',
      title: 'settings.network',
      icon: Network,
      settings: ['settings.proxy'],
      component: lazyWithTexts(() => import('./network-page.tsx')),
    },
  ],
};
