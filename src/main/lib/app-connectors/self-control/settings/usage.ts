import { getAccountServices } from '#main/auth/account-services.ts';
import {
  type CapabilityContext,
  type CapabilityResult,
  succeed,
  unsupportedAction,
} from '#main/lib/capabilities/capability.ts';
import type { AccountUsage } from '#shared/account/usage.ts';

type UsageService = Pick<ReturnType<typeof getAccountServices>['usage'], 'refreshAccountUsage'>;

export function registerUsageCapabilities(
  registry: CapabilityContext,
  getService: () => UsageService = () => getAccountServices().usage,
): void {
  registry.register({
    pattern: 'nuvikwork.usage',
    kind: 'resource',
    supportedActions: ['query'],
    title: 'devizovev-connector.usage.title',
    description: 'devizovev-connector.usage.desc',
    owner: 'usage',
    domain: 'resources',
    visibility: { agentVisible: true },
    docs: { examples: [{ action: 'query', description: '查询 credit 使用量和剩余百分比' }] },
    runtime: {
      handle: ({ action }) =>
        action === 'query' ? queryUsage(getService()) : unsupportedAction(action),
    },
  });
}

async function queryUsage(service: UsageService): Promise<CapabilityResult> {
  const usage = await service.refreshAccountUsage();
  const { userQuota, addOnQuota, orgResourcePackage, unit = 'credits' } = usage;
  const { availableCredits, isQuotaExceeded, nextUsedResetAt, upgradeUrl } = usage;
  return succeed(undefined, {
    // Members draw on their organisation's package once their own quota is used up.
    remainingPercent: computeAggregateRemainingPercent(usage, true) ?? null,
    unit,
    userQuota,
    addOnQuota,
    orgResourcePackage,
    ...(availableCredits !== undefined && { availableCredits }),
    isQuotaExceeded,
    nextResetAt: nextUsedResetAt,
    ...(upgradeUrl && { upgradeUrl }),
  });
}

/** Returns how much of all quotas together is left, in whole percent, or undefined if there are none. */
export function computeAggregateRemainingPercent(
  usage: Pick<AccountUsage, 'userQuota' | 'addOnQuota' | 'orgResourcePackage'>,
  includeOrganisationPackage: boolean,
): number | undefined {
  const { userQuota, addOnQuota, orgResourcePackage } = usage;
  const quotas = [userQuota, addOnQuota].flatMap((quota) =>
    quota && quota.total > 0 ? { total: quota.total, remaining: quota.remaining } : [],
  );
  if (includeOrganisationPackage && orgResourcePackage?.available) {
    const { cap, used, remaining } = orgResourcePackage;
    // A package without a cap is as large as what was used and what is left.
    if (cap >= 0) quotas.push({ total: cap, remaining: cap - used });
    else quotas.push({ total: Math.max(0, used + Math.max(0, remaining)), remaining });
  }
  let total = 0;
  let left = 0;
  for (const quota of quotas) {
    total += quota.total;
    left += quota.total > 0 ? Math.max(0, quota.remaining) : 0;
  }
  if (total <= 0) return undefined;
  return Math.min(100, Math.max(0, Math.round((left / total) * 100)));
}
