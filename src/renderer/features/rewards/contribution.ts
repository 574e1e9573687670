import { Gift, ListChecks } from 'lucide-react';
import { createElement } from 'react';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import { useFeatureFlag } from '#renderer/platform/configuration/feature-flags.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { dailyCreditsFlag, mobileDownloadCampaignFlag } from '#shared/rewards/records.ts';

const DailyCredits = lazyWithTexts(() => import('./daily-credits.tsx'));
const MobileReward = lazyWithTexts(() => import('./mobile-reward.tsx'));
const NewcomerGift = lazyWithTexts(() => import('./newcomer-gift.tsx'));
const ReferralLinks = lazyWithTexts(() => import('./referral-links.tsx'));
const MarketingTaskMenu = lazyWithTexts(() => import('./marketing-task-menu.tsx'));
const TaskCompletion = lazyWithTexts(() => import('./task-completion.tsx'));

/** Shows what the operator gives users. Without a configuration, nothing of it is loaded. */
export const rewardsContribution: WorkbenchContribution = {
  id: 'workbench.contrib.rewards',
  sidebarEntries: [
    {
      view: { type: 'referral' },
      title: 'referral.title',
      icon: Gift,
      flag: 'referralEntryEnabled',
    },
    {
      view: { type: 'task-center' },
      title: 'taskCenter.title',
      icon: ListChecks,
      flag: 'taskCenterEntryEnabled',
    },
  ],
  views: {
    referral: lazyWithTexts(() => import('./referral-view.tsx')),
    'task-center': lazyWithTexts(() => import('./task-center-view.tsx')),
  },
  render: {
    'global-dialogs': function Links() {
      return useFeatureFlag('referralEntryEnabled') && createElement(ReferralLinks);
    },
    'home-notices': function Rewards() {
      const hasReferral = useFeatureFlag('referralEntryEnabled');
      const hasDailyCredits = useFeatureFlag(dailyCreditsFlag);
      const campaignId = useFeatureFlag(mobileDownloadCampaignFlag);
      return [
        hasReferral && createElement(NewcomerGift, { key: 'newcomer' }),
        hasDailyCredits && createElement(DailyCredits, { key: 'daily' }),
        campaignId && createElement(MobileReward, { key: campaignId, campaignId }),
      ];
    },
    'new-task-menus': function TaskMenu() {
      return useFeatureFlag('taskCenterEntryEnabled') && createElement(MarketingTaskMenu);
    },
    'above-composer': function Completion({ subChatId }) {
      const hasTasks = useFeatureFlag('taskCenterEntryEnabled');
      return hasTasks && createElement(TaskCompletion, { key: subChatId, subChatId });
    },
  },
};
