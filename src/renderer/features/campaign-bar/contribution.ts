import { createElement } from 'react';
import { useIsDue } from '#renderer/platform/cloud-tasks/use-is-due.ts';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';

const CampaignBar = lazyWithTexts(() => import('./campaign-bar.tsx'));

/** Announces a campaign above the message box of a new task, once the window has drawn everything else. */
export const campaignBarContribution: WorkbenchContribution = {
  id: 'workbench.contrib.campaignBar',
  render: {
    'home-notices': function Campaign() {
      return useIsDue(false) && createElement(CampaignBar);
    },
  },
};
