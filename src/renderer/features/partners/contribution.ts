import { Images, Palette } from 'lucide-react';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { materialLibraryFlag, partnerCanvasFlag } from '#shared/partners/materials.ts';

/** Shows the sites of partners that the deployment has configured. */
export const partnersContribution: WorkbenchContribution = {
  id: 'workbench.contrib.partners',
  sidebarEntries: [
    {
      view: { type: 'flicko-view' },
      profileId: 'flicko',
      title: 'partners.canvas',
      icon: Palette,
      flag: partnerCanvasFlag,
    },
    {
      view: { type: 'material-library' },
      profileId: 'materialLibrary',
      title: 'partners.materials',
      icon: Images,
      flag: materialLibraryFlag,
    },
  ],
  views: {
    'flicko-view': lazyWithTexts(() => import('./canvas-view.tsx')),
    'material-library': lazyWithTexts(() => import('./materials-view.tsx')),
  },
};
