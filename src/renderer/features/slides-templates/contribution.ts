import { Presentation } from 'lucide-react';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { useTemplateItems } from './use-template-items.ts';

export const slidesTemplatesContribution: WorkbenchContribution = {
  id: 'workbench.contrib.slidesTemplates',
  settingsPages: [
    {
      id: 'slides-templates',
      group: 'agent',
      title: 'slidesTemplates.title',
      icon: Presentation,
      component: lazyWithTexts(() => import('./slides-templates-page.tsx')),
    },
  ],
  composerSections: [
    {
      id: 'slides-templates',
      title: 'slidesTemplates.title',
      icon: Presentation,
      menus: ['plus'],
      useItems: useTemplateItems,
    },
  ],
  panelTabs: [
    {
      kind: 'slides-template',
      title: 'slidesTemplates.tab',
      icon: Presentation,
      isListed: true,
      component: lazyWithTexts(() => import('./slides-template-tab.tsx')),
    },
  ],
};
