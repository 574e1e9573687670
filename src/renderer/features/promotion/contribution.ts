import { createElement } from 'react';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import { useFeatureFlag } from '#renderer/platform/configuration/feature-flags.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { creditsGrowthCardFlag, desktopPromotionFlag } from '#shared/promotion/records.ts';

const Introduction = lazyWithTexts(() => import('./introduction.tsx'));
const PromotionCard = lazyWithTexts(() => import('./promotion-card.tsx'));
const CreditsCard = lazyWithTexts(() => import('./credits-card.tsx'));

/** Shows the operator's campaigns. Without a configuration, nothing of them is loaded. */
export const promotionContribution: WorkbenchContribution = {
  id: 'workbench.contrib.promotion',
  render: {
    'global-dialogs': function PromotionDialogs() {
      return useFeatureFlag(desktopPromotionFlag) ? createElement(Introduction) : null;
    },
    'home-notices': function PromotionNotices() {
      const hasPromotion = useFeatureFlag(desktopPromotionFlag);
      const hasCreditsCard = useFeatureFlag(creditsGrowthCardFlag);
      return [
        hasPromotion && createElement(PromotionCard, { key: 'promotion' }),
        hasCreditsCard && createElement(CreditsCard, { key: 'credits' }),
      ];
    },
  },
};
