import { useMutation, useQuery, useQueryClient, useSuspenseQuery } from '@tanstack/react-query';
import { useId, useState } from 'react';
import { useHiddenEntries } from '#renderer/platform/workbench/window-layout.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { getDesktopApi } from '#renderer/platform/desktop/desktop-api.ts';
import { GuestView } from '#renderer/platform/guests/guest-view.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { useAccountStatus } from '#renderer/platform/account/use-account-status.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import { TokenPlanCard } from '../token-plan/token-plan-card.tsx';
import { usageFailureTexts } from './usage-failures.ts';
import { UsageFigures } from './usage-figures.tsx';
import { useUsageGuardRequest } from './usage-guard-banner.tsx';
import { UsageHistory } from './usage-history.tsx';

/** Shows the account's usage here, on an embedded page or behind a link, as the profile says. */
export default function CreditUsagePage() {
  const { form, ...consolePages } = useSuspenseQuery(
    useRpc().auth.getUsageScreen.queryOptions(),
  ).data;
  const isWarned = useUsageGuardRequest();
  if (form.mode === 'embedded') {
    return <EmbeddedUsage key={form.url} url={form.url} size={form.embeddedSize} />;
  }
  return (
    <>
      {isWarned && <Notice tone="warning">{t('usageGuard.creditTitle')}</Notice>}
      <PersonalTokenPlan {...consolePages} />
      {form.mode === 'redirect' ? <UsageLink url={form.url} /> : <OwnUsage />}
    </>
  );
}

function PersonalTokenPlan(consolePages: { tokenPlanUrl?: string; tokenPlanPurchaseUrl?: string }) {
  const { data: account, refetch } = useAccountStatus();
  const refresh = useMutation({
    ...useRpc().auth.refreshAfterUpgrade.mutationOptions(),
    onSuccess: () => refetch(),
  });
  if (!account || account.isBiz) return null;
  return (
    <TokenPlanCard
      {...consolePages}
      userId={account.userId}
      sorvelAccountUid={account.sorvelAccountUid}
      subscribedPlanName={account.subscriptionState && account.planName}
      subscriptionState={account.subscriptionState}
      subscriptionPending={refresh.isPending}
      onRefreshSubscription={() => refresh.mutate({ reason: 'manual', source: 'token-plan' })}
      separateCard
    />
  );
}

function OwnUsage() {
  const { auth } = useRpc();
  const hiddenIds = useHiddenEntries('usage');
  const queryClient = useQueryClient();
  const usage = useQuery(auth.getUsage.queryOptions());
  useSubscription(auth.onUsage, undefined, {
    onData: (refreshed) => queryClient.setQueryData(auth.getUsage.queryKey(), refreshed),
  });
  if (usage.isPending) return <SkeletonLines label={t('design.loading')} />;
  if (usage.isError) {
    const retry = (): void => void usage.refetch();
    return <ErrorState error={usage.error} texts={usageFailureTexts} onRetry={retry} />;
  }
  return (
    <>
      {usage.data.counted && <p className="mb-6 text-muted">{t('usage.intro')}</p>}
      <UsageFigures usage={usage.data} />
      {!hiddenIds.includes('detail') && <UsageHistory />}
    </>
  );
}

function UsageLink({ url }: { url: string }) {
  const open = async (): Promise<void> => {
    const isOpened = await getDesktopApi()
      .openExternal?.(url)
      .then(() => true)
      .catch(() => false);
    if (!isOpened) window.open(url, '_blank', 'noopener');
  };
  return (
    <>
      <p className="mb-4 text-muted">{t('usage.nuvik.enterprise.redirectDescription')}</p>
      <Button kind="primary" onClick={() => void open()}>
        {t('usage.nuvik.enterprise.redirectAction')}
      </Button>
    </>
  );
}

/** Embeds the organisation's page. Where pages cannot be embedded, it offers the link instead. */
function EmbeddedUsage({ url, size }: { url: string; size?: { width?: number; height?: number } }) {
  const slot = `credit-usage-${useId().replaceAll(/[^\w-]/g, '_')}`;
  const [state, setState] = useState<'loading' | 'loaded' | 'failed'>('loading');
  const handlers = { onData: setState, onError: () => setState('failed') };
  useSubscription(useRpc().auth.embedCreditUsage, { slot }, handlers);
  if (state === 'failed') return <UsageLink url={url} />;
  const { width = '100%', height = '100%' } = size ?? {};
  return (
    <div className="relative min-h-96 max-w-full overflow-hidden" style={{ width, height }}>
      <GuestView slot={slot} label={t('userMenu.creditBalance')} className="absolute inset-0" />
      {state === 'loading' && (
        <div className="absolute inset-0 bg-canvas">
          <SkeletonLines label={t('userMenu.creditBalance')} />
        </div>
      )}
    </div>
  );
}
