import { Store } from 'lucide-react';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { shopsFlag } from '#shared/shops/records.ts';

export const shopsContribution: WorkbenchContribution = {
  id: 'workbench.contrib.shops',
  sidebarEntries: [{ view: { type: 'shops' }, title: 'shops.title', icon: Store, flag: shopsFlag }],
  views: { shops: lazyWithTexts(() => import('./shops-view.tsx')) },
};
