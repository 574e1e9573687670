import { Gem } from 'lucide-react';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { ecommerceModeId } from '#shared/industry-editions/ecommerce.ts';

export const brandMemoryContribution: WorkbenchContribution = {
  id: 'workbench.contrib.brandMemory',
  sidebarEntries: [
    {
      view: { type: 'brand-memory' },
      // The name of the sidebar entry in profiles.
      profileId: 'brand-dna',
      title: 'brandMemory.title',
      icon: Gem,
      appModeId: ecommerceModeId,
    },
  ],
  views: { 'brand-memory': lazyWithTexts(() => import('./brand-memory-view.tsx')) },
};
