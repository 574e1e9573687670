import { Globe } from 'lucide-react';
import { lazy } from 'react';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { businessPageKind, iconOfPage } from './business-page-tabs.ts';

/** Shows the pages of an organisation's own applications beside a conversation. */
export const standardWebContribution: WorkbenchContribution = {
  id: 'workbench.contrib.standard-web',
  panelTabs: [
    {
      kind: businessPageKind,
      title: 'businessPage.title',
      icon: Globe,
      imageOf: iconOfPage,
      tasks: 'all',
      mayClose: async (tab, chatId) =>
        (await import('./business-pages.ts')).closeBusinessPage(tab, chatId),
      component: lazyWithTexts(() => import('./business-page-tab.tsx')),
      companion: lazy(() => import('./business-pages-companion.tsx')),
    },
  ],
};
