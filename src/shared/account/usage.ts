import * as z from 'zod';
import type { PlanExpirationInfo } from './plan-expiration.ts';

export interface Quota {
  total: number;
  used: number;
  remaining: number;
  percentage: number;
}

export interface CreditEntry extends Quota {
  unit: string;
}

export interface CreditBreakdown {
  daily: CreditEntry | null;
  monthly: CreditEntry | null;
  other: CreditEntry | null;
  dailyRefreshAmount: number | null;
}

/** What the model gateway counted. */
export interface CountedUsage {
  requests: number;
  inputTokens: number;
  outputTokens: number;
}

export interface AccountUsage {
  userId: string;
  userType: string;
  totalUsagePercentage: number;
  isHighestTier: boolean;
  /** When the plan ends, in milliseconds since the epoch; 0 if it does not. */
  expiresAt: number;
  periodStartAt: string | null;
  periodEndAt: string | null;
  nextUsedResetAt: string | null;
  creditBreakdown: CreditBreakdown;
  planExpiration: PlanExpirationInfo | null;
  upgradeUrl: string;
  enterpriseCreditStatus: string;
  userQuota: Quota | null;
  addOnQuota: Quota | null;
  /** A negative `cap` means that there is none. */
  orgResourcePackage: { available: boolean; cap: number; used: number; remaining: number } | null;
  isQuotaExceeded: boolean;
  isPlanQuotaProrated: boolean;
  gatewayBaseUrl: string;
  /** The balance of an organisation's member who has no quota of their own. */
  availableCredits?: number;
  /** What the quotas measure. It defaults to credits. */
  unit?: 'credits' | 'tokens';
  counted?: CountedUsage;
}

export const creditAlertSettingsSchema = z.object({
  creditEnabled: z.boolean(),
  /** In the unit of the quota. Null stands for a tenth of it. */
  creditThreshold: z.number().nonnegative().nullable(),
});

export type CreditAlertSettings = z.infer<typeof creditAlertSettingsSchema>;

export const billingsInputSchema = z.object({
  cursor: z.string().nullish(),
  limit: z.int().min(1).max(100).default(20),
});

export const billingPageSchema = z.object({
  items: z.array(
    z.object({
      id: z.string(),
      session_id: z.string().nullish(),
      created_at: z.string(),
      /** A decimal text, so that no digit is lost. */
      amount: z.string(),
      unit: z.enum(['credits', 'tokens']).default('credits'),
      detail: z.looseObject({ title: z.string().optional() }).default({}),
    }),
  ),
  next_cursor: z.string().nullish(),
});

export type BillingPage = z.infer<typeof billingPageSchema>;

/** A plan that was bought in the cloud console, and its link to this account. */
export const tokenPlanStatusSchema = z.object({
  binding: z.object({
    bound: z.boolean(),
    account_name: z.string().nullish(),
    eligibility: z.object({ can_bind: z.boolean(), reason: z.string().nullish() }).nullish(),
  }),
  /** "unsupported" means that the deployment sells no token plans. */
  availability: z.object({ state: z.string() }),
  balance: z.object({
    state: z.string(),
    total_credits_balance: z
      .string()
      .regex(/^\d+(\.\d+)?$/)
      .optional(),
  }),
});

export type TokenPlanStatus = z.infer<typeof tokenPlanStatusSchema>;

/** The link between the account and an account at the maker's cloud. */
export interface CloudAccountBinding {
  isBound: boolean;
  status: string | null;
  isAuthenticated: boolean;
}
