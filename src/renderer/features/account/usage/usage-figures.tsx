import { useQuery } from '@tanstack/react-query';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { useAccountStatus } from '#renderer/platform/account/use-account-status.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsGroup, SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';
import { buildPlanExpirationInfo } from '#shared/account/plan-expiration.ts';
import type { AccountUsage, CountedUsage, CreditBreakdown } from '#shared/account/usage.ts';
import { isHttpsUrl } from '#shared/profile/urls.ts';
import {
  type CardBadge,
  renderBadge,
  renderCardValueTemplate,
  renderMetricUsed,
  renderRemainingWithEmphasis,
  renderUsedWithEmphasis,
} from './card-values.tsx';
import { formatUtcDate, unavailableText } from './usage-format.ts';
import { summarizeAccountUsage } from './usage-summary.ts';

/** Keeps the placeholders in a text, for the functions that emphasise one of them. */
const placeholders = {
  used: '{used}',
  total: '{total}',
  percentage: '{percentage}',
  remaining: '{remaining}',
};

/** Shows what the account has used in this period and what is left. */
export function UsageFigures({ usage }: { usage: AccountUsage }) {
  const cycle = useQuery(useRpc().auth.getQuotaCycle.queryOptions()).data;
  const resetDate = formatUtcDate(cycle?.nextUsedResetAt ?? usage.nextUsedResetAt, '');
  const expiry = buildPlanExpirationInfo(usage.expiresAt);
  const { counted, addOnQuota: addOn } = usage;
  return (
    <SettingsGroup title={t('usage.period')}>
      {counted && <CountedRows counted={counted} />}
      <QuotaRow usage={usage} />
      <WalletRows breakdown={usage.creditBreakdown} />
      {addOn && (
        <SettingsRow title={t('usage.addOn')}>
          {renderMetricUsed(
            t('usage.used', placeholders),
            addOn.used,
            addOn.total,
            addOn.percentage,
          )}
        </SettingsRow>
      )}
      {resetDate && <SettingsRow title={t('usage.resets')}>{resetDate}</SettingsRow>}
      {expiry && (
        <SettingsRow title={t('usage.planEnds')}>
          {expiry.isExpired
            ? t('usage.planEnded')
            : t('usage.daysLeft', { count: expiry.remainingDays })}
        </SettingsRow>
      )}
    </SettingsGroup>
  );
}

function CountedRows({ counted }: { counted: CountedUsage }) {
  return (['requests', 'inputTokens', 'outputTokens'] as const).map((name) => (
    <SettingsRow key={name} title={t(`usage.${name}`)}>
      {renderCardValueTemplate('{count}', 'count', counted[name])}
    </SettingsRow>
  ));
}

function QuotaRow({ usage }: { usage: AccountUsage }) {
  const account = useAccountStatus().data;
  const summary = summarizeAccountUsage(usage, account?.tier, account?.isPersonalVersion);
  const { used, total, percentage, remaining } = summary;
  const title = t(`usage.quota.${usage.unit ?? 'credits'}`);
  if (summary.unavailable) {
    // A gateway that counts but has no quota sets no limit. Otherwise the figure is missing.
    const text = usage.counted ? t('usage.noLimit') : unavailableText;
    return <SettingsRow title={title}>{text}</SettingsRow>;
  }
  return (
    <SettingsRow title={title}>
      {renderBadge(badgeOf(usage, summary.enterpriseCreditStatus))}
      {!summary.totalUnavailable &&
        renderUsedWithEmphasis(t('usage.used', placeholders), used, total, percentage)}
      {renderRemainingWithEmphasis(t('usage.remaining', placeholders), remaining)}
    </SettingsRow>
  );
}

function WalletRows({ breakdown }: { breakdown: CreditBreakdown }) {
  return (['daily', 'monthly', 'other'] as const).map((name) => {
    const entry = breakdown[name];
    if (!entry) return null;
    return (
      <SettingsRow key={name} title={t(`usage.wallet.${name}`)}>
        {renderRemainingWithEmphasis(t('usage.remaining', placeholders), entry.remaining)}
      </SettingsRow>
    );
  });
}

function badgeOf(usage: AccountUsage, creditStatus: string): CardBadge {
  const { isQuotaExceeded, isHighestTier, upgradeUrl } = usage;
  if (isQuotaExceeded) return { badge: t('usage.usedUp'), badgeTone: 'danger' };
  if (!['normal', 'not_applicable'].includes(creditStatus)) {
    return { badge: t('usage.restricted'), badgeTone: 'warning' };
  }
  const canUpgrade = !isHighestTier && isHttpsUrl(upgradeUrl);
  return canUpgrade ? { badge: t('usage.upgrade'), badgeUrl: upgradeUrl } : {};
}
