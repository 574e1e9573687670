import { LockKeyhole } from 'lucide-react';
import { lazy } from 'react';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { SecurityDialogs } from './security-dialogs.tsx';

/** The page holds only its introduction. Each protection adds itself as a section of the page "security". */
export const securityContribution: WorkbenchContribution = {
  id: 'workbench.contrib.security',
  render: {
    'global-dialogs': SecurityDialogs,
    'above-composer': lazy(() => import('./sandbox-notice.tsx')),
  },
  settingsPages: [
    {
      id: 'security',
      group: 'agent',
      title: 'securityCenter.title',
      keywords: { 'securityCenter.title': 'settings.security.keywords' },
      icon: LockKeyhole,
      component: lazy(() => import('./security-page.tsx')),
    },
  ],
  settingsSections: [
    {
      id: 'sandbox',
      page: 'security',
      settings: ['securityCenter.sandbox.title'],
      component: lazyWithTexts(() => import('./sandbox-section.tsx')),
    },
    {
      id: 'protections',
      page: 'security',
      component: lazyWithTexts(() => import('./protections-section.tsx')),
    },
    {
      id: 'records',
      page: 'security',
      component: lazyWithTexts(() => import('./records-section.tsx')),
    },
    {
      id: 'host-runtimes',
      page: 'security',
      component: lazy(() => import('./host-runtimes-section.tsx')),
    },
    {
      id: 'legacy-sandbox',
      page: 'security',
      component: lazy(() => import('./legacy-sandbox-section.tsx')),
    },
  ],
};
