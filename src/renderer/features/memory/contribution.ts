import { Brain } from 'lucide-react';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { SuggestionHint } from './suggestions/suggestion-hint.tsx';
import { MemoryChanges } from './memory-changes.ts';

export const memoryContribution: WorkbenchContribution = {
  id: 'workbench.contrib.memory',
  render: {
    'sidebar-footer': SuggestionHint,
    'above-composer': lazyWithTexts(() => import('./suggestions/conversation-suggestion.tsx')),
    'global-dialogs': MemoryChanges,
  },
  settingsPages: [
    {
      id: 'memory',
      group: 'agent',
      title: 'memory.title',
      settings: ['memory.export'],
      icon: Brain,
      component: lazyWithTexts(() => import('./memory-page.tsx')),
    },
  ],
};
