import { Import } from 'lucide-react';
import { createElement } from 'react';
import { useFeatureFlag } from '#renderer/platform/configuration/feature-flags.ts';
import { afterFirstDrawing } from '#renderer/platform/desktop/first-drawing.ts';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { dataImportFlag, oldDataFlag } from '#shared/data-import/flag.ts';
import { confirmStart } from './selective/confirm-start.ts';

const ImportOffer = lazyWithTexts(() => import('./import-offer.tsx'));
const MigrationHost = lazyWithTexts(() => import('./selective/migration-host.tsx'));
const OldDataSection = lazyWithTexts(() => import('./selective/old-data-section.tsx'));

/** Without another program on this computer whose data can be imported, users see nothing of it. */
export const dataImportContribution: WorkbenchContribution = {
  id: 'workbench.contrib.dataImport',
  // A window that is closed meanwhile says so at its next start.
  activate: () => afterFirstDrawing(() => void confirmStart().catch(() => {})),
  render: {
    'home-notices': function Offer() {
      return useFeatureFlag(dataImportFlag) && createElement(ImportOffer);
    },
    'global-dialogs': function Migration() {
      return useFeatureFlag(oldDataFlag) && createElement(MigrationHost);
    },
  },
  settingsPages: [
    {
      id: 'data-import',
      group: 'personal',
      title: 'dataImport.title',
      keywords: { 'dataImport.title': 'dataImport.keywords' },
      icon: Import,
      flag: dataImportFlag,
      component: lazyWithTexts(() => import('./data-import-page.tsx')),
    },
  ],
  settingsSections: [
    {
      id: 'old-data',
      page: 'data-import',
      component: function OldData() {
        return useFeatureFlag(oldDataFlag) && createElement(OldDataSection);
      },
    },
  ],
};
