/** The events that the account screens record. */
export const ACCOUNT_SCREEN_EVENTS = Object.freeze({
  USAGE_GUARD_NOTICE_EXP: 'usage_guard_notice_exp',
  USAGE_GUARD_ACTION_CLK: 'usage_guard_action_clk',
  MEMBERSHIP_REWARD_EXP: 'membership_reward_exp',
  MEMBERSHIP_REWARD_CLAIM_CLK: 'membership_reward_claim_clk',
  CREDITS_REWARD_EXP: 'credits_reward_exp',
  CREDITS_REWARD_CLAIM_CLK: 'credits_reward_claim_clk',
} as const);
