import * as z from 'zod';

export const CREDITS_GROWTH_CARD_KEY = 'component:CreditsGrowthCard';

/** The addresses behind the card, below the product's API. */
export const creditsCardPaths = {
  rewards: '/api/marketing/v1/invitations/rewards',
  code: '/api/marketing/v1/invitations/code',
  checkIn: '/api/marketing/v1/daily-check-in',
};

/** The templates of the invitation link have `{code}` where the user's code belongs. */
export const creditsGrowthCardValueSchema = z.object({
  id: z.string().min(1),
  campaignId: z.string().min(1),
  checkinEnabled: z.boolean().default(false),
  inviteUrlTemplate: z.string().default(''),
  fallbackInviteUrl: z.string().default(''),
});
export type CreditsGrowthCard = z.infer<typeof creditsGrowthCardValueSchema>;

export const dailyCheckInStatuses = ['AVAILABLE', 'CLAIMED', 'DISABLED'] as const;

export interface DailyCheckIn {
  status: (typeof dailyCheckInStatuses)[number];
  rewardCredits?: number;
  /** Times are milliseconds since the epoch. */
  nextClaimAt?: number;
  currentStreakDays?: number;
  totalClaimDays?: number;
  totalRewardCredits?: number;
  lastClaimedAt?: number;
  rewardExpiresAt?: number;
}

export interface CreditsGrowthCardRuntime {
  credits?: number;
  invitationRewardsCredits?: number;
  dailyCheckIn?: DailyCheckIn;
}

export interface InviteLink {
  invitationCode?: string;
  inviteUrl?: string;
}
