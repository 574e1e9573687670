import type { AccountUsage } from '#shared/account/usage.ts';

interface UsageSummary {
  kind: 'personal' | 'enterprise';
  /** True if the remaining amount is unknown. `remaining` is 0 then, and must not be shown. */
  unavailable: boolean;
  used: number;
  total: number;
  remaining: number;
  percentage: number;
  enterpriseCreditStatus: string;
  /** True if only the remaining amount is known. */
  totalUnavailable?: true;
}

type UsageFigures = Partial<
  Pick<AccountUsage, 'userType' | 'userQuota' | 'availableCredits' | 'enterpriseCreditStatus'>
>;

export function summarizeAccountUsage(
  usage: UsageFigures | undefined,
  fallbackTier: string | undefined,
  isPersonalVersion: boolean | undefined,
): UsageSummary {
  const { userType, userQuota: quota, availableCredits, enterpriseCreditStatus } = usage ?? {};
  const isPersonal = isPersonalVersion ?? !/^enterprise/i.test(userType || (fallbackTier ?? ''));
  const balance = isPersonal || quota ? undefined : availableCredits;
  const remaining = [quota?.remaining, balance].find((value) => Number.isFinite(value));
  const { used = 0, total = 0, percentage = 0 } = quota ?? {};
  const known = { unavailable: remaining === undefined, remaining: remaining ?? 0, percentage };
  if (isPersonal) {
    return { ...known, kind: 'personal', used, total, enterpriseCreditStatus: 'not_applicable' };
  }
  return {
    ...known,
    kind: 'enterprise',
    used: Math.max(0, used),
    total: Math.max(0, total),
    enterpriseCreditStatus: enterpriseCreditStatus ?? 'normal',
    ...(Number.isFinite(balance) && { totalUnavailable: true }),
  };
}
