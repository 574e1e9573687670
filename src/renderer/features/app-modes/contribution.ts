import { lazy } from 'react';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { EditionMenu } from './edition-menu.tsx';
import { ModeFollower } from './mode-follower.ts';

export const appModesContribution: WorkbenchContribution = {
  id: 'workbench.contrib.appModes',
  render: { 'sidebar-footer': EditionMenu, 'global-dialogs': ModeFollower },
  settingsSections: [
    {
      id: 'edition',
      page: 'preferences',
      settings: ['modes.title'],
      component: lazy(() => import('./edition-row.tsx')),
    },
  ],
};
