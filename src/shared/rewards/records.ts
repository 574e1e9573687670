import type { FeatureFlag } from '#shared/feature-flags.ts';

/** The campaign that rewards users who get the app for their phone, or null. */
export const mobileDownloadCampaignFlag: FeatureFlag<string | null> = {
  name: 'mobileDownloadCampaign',
  defaultValue: null,
};

/** Whether the service gives users credits each day. */
export const dailyCreditsFlag: FeatureFlag = { name: 'dailyCredits', defaultValue: false };

/** A link that brings the user back from the pages of the referral programme. */
export interface ReferralActivation {
  source: 'share' | 'shop-result';
  ecommerce: boolean;
}

/** What the page of an activity asks of the window that shows it. */
export type ActivityPageEvent =
  | { type: 'loaded' }
  /** There is no page that may be shown. */
  | { type: 'unavailable' }
  | { type: 'close' }
  | { type: 'start-task'; parameters: Record<string, string> };

/** What the user gets as the guest of another user. */
export interface NewcomerBenefit {
  status: 'none' | 'cloud_account_required' | 'shop_required' | 'available' | 'granted';
  credits?: number;
  requestId?: string;
}

export interface MarketingTaskRow {
  id: string;
  name: string;
  description?: string;
  rewardPoints?: number;
  isCompleted: boolean;
}

export interface TaskCompletion {
  subChatId: string;
  hasPoints: boolean;
}
