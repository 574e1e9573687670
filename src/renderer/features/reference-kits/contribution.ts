import { Images } from 'lucide-react';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { ecommerceModeId } from '#shared/industry-editions/ecommerce.ts';
import { useReferenceKitItems } from './use-reference-kit-items.ts';

export const referenceKitsContribution: WorkbenchContribution = {
  id: 'workbench.contrib.referenceKits',
  sidebarEntries: [
    {
      view: { type: 'reference-kits' },
      title: 'referenceKits.title',
      icon: Images,
      appModeId: ecommerceModeId,
    },
  ],
  views: { 'reference-kits': lazyWithTexts(() => import('./reference-kits-view.tsx')) },
  composerSections: [
    {
      // The name of this section and source in profiles.
      id: 'brand-reference-kits',
      title: 'referenceKits.title',
      icon: Images,
      menus: ['slash', 'mention', 'plus'],
      useItems: useReferenceKitItems,
    },
  ],
};
