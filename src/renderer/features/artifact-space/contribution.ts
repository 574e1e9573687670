import { LibraryBig } from 'lucide-react';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';

export const artifactSpaceContribution: WorkbenchContribution = {
  id: 'workbench.contrib.artifactSpace',
  sidebarEntries: [
    {
      view: { type: 'artifact-space' },
      profileId: 'artifactSpace',
      title: 'artifactSpace.title',
      icon: LibraryBig,
      flag: 'artifactSpaceEnabled',
    },
  ],
  views: { 'artifact-space': lazyWithTexts(() => import('./artifact-space-view.tsx')) },
  viewerActions: [
    {
      id: 'artifactSpace.upload',
      component: lazyWithTexts(() => import('./uploads/upload-action.tsx')),
    },
  ],
};
