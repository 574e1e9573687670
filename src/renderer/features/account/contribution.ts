import { Gauge } from 'lucide-react';
import { lazy } from 'react';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { UsageGuardBanner } from './usage/usage-guard-banner.tsx';

export const accountContribution: WorkbenchContribution = {
  id: 'workbench.contrib.account',
  render: { 'global-dialogs': UsageGuardBanner },
  settingsPages: [
    {
      id: 'usage',
      group: 'personal',
      title: 'usage.title',
      keywords: { 'usage.title': 'settings.usage.keywords' },
      icon: Gauge,
      component: lazyWithTexts(() => import('./usage/credit-usage-page.tsx')),
    },
  ],
  settingsSections: [
    {
      id: 'credit-alert',
      page: 'usage',
      component: lazy(() => import('./usage/credit-alert-section.tsx')),
    },
    {
      id: 'account-profile',
      page: 'profile',
      component: lazyWithTexts(() => import('./profile/profile-section.tsx')),
    },
  ],
};
