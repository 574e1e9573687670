import { LibraryBig } from 'lucide-react';
import { lazyView } from '#renderer/platform/design/lazy-view.tsx';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { UploadAction } from './uploads/upload-action.tsx';

const ArtifactSpaceView = lazyView(() => import('./artifact-space-view.tsx'));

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
  views: { 'artifact-space': ArtifactSpaceView },
  viewerActions: [{ id: 'artifactSpace.upload', component: UploadAction }],
  activate() {
    const request = requestIdleCallback(() => void ArtifactSpaceView.preload().catch(() => {}));
    return () => cancelIdleCallback(request);
  },
};
