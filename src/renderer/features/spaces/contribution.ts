import { UsersRound } from 'lucide-react';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { teamSpacesFlag } from '#shared/spaces/flag.ts';
import { spaceTabs } from './panel-tabs.ts';

export const spacesContribution: WorkbenchContribution = {
  id: 'workbench.contrib.spaces',
  sidebarEntries: [
    {
      view: { type: 'spaces' },
      profileId: 'collaborationSpace',
      title: 'spaces.title',
      icon: UsersRound,
      flag: teamSpacesFlag,
    },
  ],
  views: { spaces: lazyWithTexts(() => import('./spaces-view.tsx')) },
  panelTabs: spaceTabs.map((tab) => ({
    ...tab,
    tasks: 'space',
    // The assistant of one person has files, too, but no other members.
    isListed: tab.kind === 'space-files',
  })),
};
