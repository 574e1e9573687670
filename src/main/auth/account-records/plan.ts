import * as z from 'zod';

const planSchema = z
  .object({
    tier: z.string().min(1),
    /** The plan's name by language. */
    names: z.record(z.string(), z.string()).default({}),
    is_personal_version: z.boolean(),
    is_subscription: z.boolean().default(false),
    is_highest_tier: z.boolean().default(false),
    expires_at: z.union([z.string(), z.number()]).nullish(),
    upgrade_url: z.string().default(''),
  })
  .transform((plan) => ({
    tier: plan.tier,
    names: plan.names,
    isPersonalVersion: plan.is_personal_version,
    isSubscription: plan.is_subscription,
    isHighestTier: plan.is_highest_tier,
    expiresAt: plan.expires_at,
    upgradeUrl: plan.upgrade_url,
  }));

export type UserPlan = z.output<typeof planSchema>;

/** Returns the plan in an account context, or null if it has no valid one. */
export function parsePlan(context: unknown): UserPlan | null {
  return z.object({ plan: planSchema }).safeParse(context).data?.plan ?? null;
}
