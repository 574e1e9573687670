import { LibraryBig } from 'lucide-react';
import { lazy } from 'react';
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
  views: { 'artifact-space': lazy(() => import('./artifact-space-view.tsx')) },
  viewerActions: [
    { id: 'artifactSpace.upload', component: lazy(() => import('./uploads/upload-action.tsx')) },
  ],
};
