import { AppWindow } from 'lucide-react';
import { lazy } from 'react';
import { iconOfViewTab } from '#renderer/platform/app-views/view-title.ts';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { fileToolTabKind } from '#renderer/platform/workbench/panel/file-tool-tabs.ts';
import { viewTabKind, viewTabsAtom } from '#renderer/platform/workbench/panel/view-tabs.ts';

/** Shows the views of installed applications beside a conversation. */
export const appViewsContribution: WorkbenchContribution = {
  id: 'workbench.contrib.app-views',
  render: { 'above-composer': lazy(() => import('./agent-companion.tsx')) },
  views: { nkapp: lazyWithTexts(() => import('./app-page.tsx')) },
  panelTabs: [
    {
      kind: viewTabKind,
      title: 'panel.view',
      icon: AppWindow,
      imageOf: iconOfViewTab,
      newTabs: viewTabsAtom,
      mayClose: async (tab, chatId) => (await import('./close-view.ts')).closeView(tab, chatId),
      component: lazyWithTexts(() => import('./view-tab.tsx')),
      companion: lazy(() => import('./view-tabs-companion.ts')),
    },
    {
      kind: fileToolTabKind,
      title: 'panel.view',
      icon: AppWindow,
      component: lazyWithTexts(() => import('./file-tool-tab.tsx')),
    },
  ],
};
