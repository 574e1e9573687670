import { Globe } from 'lucide-react';
import { lazy } from 'react';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';

export const inAppBrowserContribution: WorkbenchContribution = {
  id: 'workbench.contrib.in-app-browser',
  panelTabs: [
    {
      kind: 'site',
      title: 'browser.page',
      icon: Globe,
      imageOf: ({ data }) => readIcon(data?.icon),
      tasks: 'all',
      isListed: true,
      component: lazyWithTexts(() => import('./site-tab.tsx')),
      companion: lazy(() => import('./site-tabs-companion.ts')),
    },
  ],
};

/** Accepts only a picture itself. An address could lead this page to the servers of the user's machine. */
function readIcon(icon: unknown): string | undefined {
  return typeof icon === 'string' && icon.startsWith('data:image/') ? icon : undefined;
}
