import { useAtomValue } from 'jotai';
import { createElement } from 'react';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { followUpdates, offeredUpdateAtom, updateNoticeStateAtom } from './update-state.ts';

const AppUpdateNoticeBar = lazyWithTexts(() => import('./update-notice.tsx'));

/** Loads the notice with the first update. */
function UpdateNotice() {
  const notice = useAtomValue(updateNoticeStateAtom);
  const offered = useAtomValue(offeredUpdateAtom);
  return (notice || offered) && createElement(AppUpdateNoticeBar);
}

export const updatesContribution: WorkbenchContribution = {
  id: 'workbench.contrib.updates',
  activate: followUpdates,
  render: { 'sidebar-footer': UpdateNotice },
  settingsSections: [
    {
      id: 'updates',
      page: 'about',
      settings: ['updates.check', 'debugAutoUpdate.label'],
      component: lazyWithTexts(() => import('./updates-section.tsx')),
    },
    {
      id: 'debug-tools',
      page: 'developer',
      component: lazyWithTexts(() => import('./debug-tools.tsx')),
    },
    {
      id: 'update-tools',
      page: 'developer',
      component: lazyWithTexts(() => import('./update-tools.tsx')),
    },
  ],
};
