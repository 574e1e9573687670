import * as z from 'zod';
import { unwrapAdapterResponse } from '#main/auth/api/open-api.ts';
import type { AccountUsage, CreditBreakdown, CreditEntry } from '#shared/account/usage.ts';
import { isRecord } from '#shared/json.ts';

/** The credits in the account's wallets. Null means unknown. */
export interface Wallets {
  dailyBalance: number | null;
  monthlyBalance: number | null;
  longtermBalance: number | null;
}

/** A field that is missing or invalid is unknown, and does not hide the others. */
const orNull = <Schema extends z.ZodType>(schema: Schema) => schema.nullable().catch(null);

const quotaSchema = z.object({
  total: z.number(),
  used: z.number(),
  remaining: z.number(),
  percentage: z.number(),
});

const quotaBlockSchema = z.object({
  unit: z.enum(['credits', 'tokens']).catch('credits'),
  user_quota: orNull(quotaSchema),
  add_on_quota: orNull(quotaSchema),
  org_resource_package: orNull(
    z.object({ available: z.boolean(), cap: z.number(), used: z.number(), remaining: z.number() }),
  ),
  available_credits: orNull(z.number()),
  daily_refresh_amount: orNull(z.number()),
  enterprise_credit_status: z.string().catch('normal'),
  period_start_at: orNull(z.string()),
  period_end_at: orNull(z.string()),
  is_exceeded: z.boolean().catch(false),
  is_prorated: z.boolean().catch(false),
  gateway_base_url: z.string().catch(''),
  counted: orNull(
    z.object({ requests: z.number(), input_tokens: z.number(), output_tokens: z.number() }),
  ),
});

const userBlockSchema = z.object({ id: z.string(), type: z.string().catch('') });

export function createEmptyAccountUsage(): AccountUsage {
  return {
    userId: '',
    userType: '',
    totalUsagePercentage: 0,
    isHighestTier: false,
    expiresAt: 0,
    periodStartAt: null,
    periodEndAt: null,
    nextUsedResetAt: null,
    creditBreakdown: { daily: null, monthly: null, other: null, dailyRefreshAmount: null },
    planExpiration: null,
    upgradeUrl: '',
    enterpriseCreditStatus: 'normal',
    userQuota: null,
    addOnQuota: null,
    orgResourcePackage: null,
    isQuotaExceeded: false,
    isPlanQuotaProrated: false,
    gatewayBaseUrl: '',
  };
}

/** Returns the usage record as far as the `user` and `quota` blocks of an account context fill it. */
export function parseQuotaUsage(context: Record<string, unknown>): AccountUsage {
  const empty = createEmptyAccountUsage();
  const user = userBlockSchema.safeParse(context.user).data;
  const quota = quotaBlockSchema.parse(isRecord(context.quota) ? context.quota : {});
  const { counted } = quota;
  return {
    ...empty,
    userId: user?.id ?? '',
    userType: user?.type ?? '',
    unit: quota.unit,
    totalUsagePercentage: quota.user_quota?.percentage ?? 0,
    periodStartAt: quota.period_start_at,
    periodEndAt: quota.period_end_at,
    creditBreakdown: { ...empty.creditBreakdown, dailyRefreshAmount: quota.daily_refresh_amount },
    enterpriseCreditStatus: quota.enterprise_credit_status,
    userQuota: quota.user_quota,
    addOnQuota: quota.add_on_quota,
    orgResourcePackage: quota.org_resource_package,
    availableCredits: quota.available_credits ?? undefined,
    isQuotaExceeded: quota.is_exceeded,
    isPlanQuotaProrated: quota.is_prorated,
    gatewayBaseUrl: quota.gateway_base_url,
    counted: counted
      ? {
          requests: counted.requests,
          inputTokens: counted.input_tokens,
          outputTokens: counted.output_tokens,
        }
      : undefined,
  };
}

/** Says which blocks an account context has, without any of their content. */
export function summarizeAccountContextForLog(body: unknown): Record<string, boolean> {
  const context = unwrapAdapterResponse(body);
  return {
    hasUser: isRecord(context.user),
    hasPlan: isRecord(context.plan),
    hasQuota: isRecord(context.quota),
    hasPage: isRecord(context.page),
    hasDataSharing: isRecord(context.data_sharing),
    hasEnvironmentVariables: isRecord(context.environment_variables),
  };
}

export function parseWallets(fields: Record<string, unknown>): Wallets {
  const balanceOf = (wallet: unknown): number | null => {
    const balance = isRecord(wallet) ? (wallet.total_balance ?? wallet.totalBalance) : null;
    return typeof balance === 'number' && Number.isFinite(balance) ? balance : null;
  };
  return {
    dailyBalance: balanceOf(fields.daily_credits),
    monthlyBalance: balanceOf(fields.monthly_credits),
    longtermBalance: balanceOf(fields.longterm_credits),
  };
}

/** Returns the breakdown with each known balance as the remaining credits of its entry. */
export function mergeWalletsIntoCreditBreakdown(
  breakdown: CreditBreakdown,
  wallets: Wallets | null,
): CreditBreakdown {
  if (!wallets) return breakdown;
  const merge = (entry: CreditEntry | null, remaining: number | null): CreditEntry | null =>
    remaining === null
      ? entry
      : { total: 0, used: 0, percentage: 0, unit: 'credits', ...entry, remaining };
  return {
    daily: merge(breakdown.daily, wallets.dailyBalance),
    monthly: merge(breakdown.monthly, wallets.monthlyBalance),
    other: merge(breakdown.other, wallets.longtermBalance),
    dailyRefreshAmount: breakdown.dailyRefreshAmount,
  };
}
