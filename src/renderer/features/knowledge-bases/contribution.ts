import { BookMarked } from 'lucide-react';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { useKnowledgeBaseItems } from './use-knowledge-base-items.ts';

export const knowledgeBasesContribution: WorkbenchContribution = {
  id: 'workbench.contrib.knowledgeBases',
  sidebarEntries: [
    {
      view: { type: 'knowledge-bases' },
      profileId: 'knowledgeBase',
      title: 'knowledgeBase.title',
      icon: BookMarked,
      isSecondary: true,
      flag: 'knowledgeBaseEnabled',
    },
  ],
  views: { 'knowledge-bases': lazyWithTexts(() => import('./knowledge-bases-view.tsx')) },
  composerSections: [
    {
      id: 'knowledge-bases',
      title: 'knowledgeBase.title',
      icon: BookMarked,
      menus: ['slash', 'mention', 'plus'],
      useItems: useKnowledgeBaseItems,
    },
  ],
};
