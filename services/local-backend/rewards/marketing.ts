import { CREDITS_GROWTH_CARD_KEY } from '#shared/promotion/credits-card.ts';
import { DESKTOP_PROMOTION_KEY } from '#shared/promotion/service-api.ts';
import { featureGateNamespace } from '#shared/feature-gate.ts';
import type { AccountSettings } from '../account/account-settings.ts';
import type { ConfiguredValues } from '../configuration/configuration-store.ts';
import type { Route } from '../core/call.ts';
import type { Accounts } from '../sign-in/accounts.ts';
import { createAttributionRoutes } from './attribution.ts';
import { CreditsCard } from './credits-card.ts';
import type { Marketing } from './marketing-file.ts';
import { Promotion } from './promotion.ts';
import { ReferralProgramme } from './referral.ts';
import { createCloudAccountRoutes, createRewardRoutes } from './rewards.ts';
import { createTaskCenterRoutes } from './task-center.ts';

export interface MarketingOptions {
  /** The state folder. */
  folder: string;
  accounts: Accounts;
  settings: AccountSettings;
}

/** Returns the values by which the application learns of the campaigns. */
export function describeCampaigns(marketing: Marketing): ConfiguredValues {
  const { promotion, creditsCard, referral, tasks, mobileDownload, dailyCredits } = marketing;
  return {
    [featureGateNamespace]: {
      ...(referral && { 'nuvikwork.referral.entry.enabled': true }),
      ...(tasks && { 'nuvikwork.task-center.entry.enabled': true }),
    },
    operation: {
      ...(promotion && { [DESKTOP_PROMOTION_KEY]: promotion.campaign }),
      ...(creditsCard && { [CREDITS_GROWTH_CARD_KEY]: creditsCard.card }),
      ...(mobileDownload && {
        'component:MobileAppDownload': {
          enabled: true,
          campaign: { enabled: true, ...mobileDownload },
        },
      }),
      ...(dailyCredits && { 'component:DailyCreditNotice': { enabled: true } }),
    },
  };
}

/** Returns the routes of what is configured. Each flow has a file of its own. */
export function createMarketingRoutes(marketing: Marketing, options: MarketingOptions): Route[] {
  const { promotion, creditsCard, attribution, referral, tasks } = marketing;
  return [
    ...(promotion ? new Promotion(promotion, options).routes : []),
    ...(creditsCard ? new CreditsCard(creditsCard, options).routes : []),
    ...(attribution ? createAttributionRoutes(attribution, options) : []),
    ...createRewardRoutes(marketing, options),
    ...(tasks ? createTaskCenterRoutes(tasks, options) : []),
    ...(referral
      ? [...new ReferralProgramme(referral, options).routes, ...createCloudAccountRoutes(options)]
      : []),
  ];
}

/** Returns the routes of the pages that the application shows. */
export function createMarketingSiteRoutes(
  { referral }: Marketing,
  options: MarketingOptions,
): Route[] {
  return referral ? new ReferralProgramme(referral, options).siteRoutes : [];
}
