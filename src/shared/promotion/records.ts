import type { FeatureFlag } from '#shared/feature-flags.ts';
import type { PromotionBenefit, PromotionRewardKind } from './service-api.ts';

/** Whether a campaign is running for this account. Without it, pages load and ask nothing. */
export const desktopPromotionFlag: FeatureFlag = { name: 'desktopPromotion', defaultValue: false };

/** Whether the service shows the card about earned credits. */
export const creditsGrowthCardFlag: FeatureFlag = {
  name: 'creditsGrowthCard',
  defaultValue: false,
};

/** How far a user has come in the promotion. */
export type PromotionStage =
  | 'disabled'
  /** The policy, or the service, does not allow this step at the moment. */
  | 'paused'
  | 'ineligible'
  /** Only the user's personal identity may take part. */
  | 'identity'
  | 'choose'
  | 'replay'
  /** The user must link their cloud account. */
  | 'binding'
  | 'claim'
  | 'granted';

interface OfferedCase {
  id: string;
  title: string;
  summary?: string;
}

export interface PromotionView {
  stage: PromotionStage;
  campaignId?: string;
  /** Set if the policy has interrupted the step, which can continue later. */
  policyPaused?: boolean;
  waitingFor?: 'identity' | 'choice' | 'replay' | 'probe' | 'binding' | 'claim' | 'grant';
  roles?: { id: string; title: string; cases: OfferedCase[] }[];
  replay?: {
    status: 'pending' | 'completed';
    probeStatus?: 'pending' | 'succeeded' | 'failed';
    title: string;
    chatId: string;
    subChatId: string;
  };
  rewardKind?: PromotionRewardKind;
  benefit?: PromotionBenefit['benefit'];
}

export interface StartupScreenHandle {
  id: string;
  token: string;
}

export interface StartupScreenDecision {
  state: 'skip' | 'wait-for-admission' | 'continue';
  bundledRollout: boolean;
  screen?: StartupScreenHandle;
}
