import { useQuery } from '@tanstack/react-query';
import { Gift } from 'lucide-react';
import { type ReactNode, useId, useState } from 'react';
import { useFeatureFlag } from '#renderer/platform/configuration/feature-flags.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { PageIntro } from '#renderer/platform/design/page-intro.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { EmptyState } from '#renderer/platform/design/states.tsx';
import { GuestView } from '#renderer/platform/guests/guest-view.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import { MainHeader } from '#renderer/platform/workbench/main-header.tsx';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { ActivityPageEvent } from '#shared/rewards/records.ts';
import { AuthorizeButton } from './authorize-button.tsx';
import { useStartMarketingTask } from './use-start-marketing-task.ts';

/** Shows the referral programme, which is a web page of the product. */
export default function ReferralView() {
  const isEnabled = useFeatureFlag('referralEntryEnabled');
  const [attempt, setAttempt] = useState(0);
  return (
    <>
      <MainHeader title={t('referral.title')} />
      <div className="flex min-h-0 flex-1 flex-col px-6 pt-2 pb-4">
        <PageIntro text={t('referral.text')} />
        {isEnabled ? (
          <>
            <CloudAccountNotice />
            <ReferralPage key={attempt} onRetry={() => setAttempt(attempt + 1)} />
          </>
        ) : (
          <Unavailable />
        )}
      </div>
    </>
  );
}

function Unavailable({ children }: { children?: ReactNode }) {
  return (
    <EmptyState icon={Gift} title={t('referral.title')} text={t('referral.unavailable')}>
      {children}
    </EmptyState>
  );
}

function CloudAccountNotice() {
  const { rewards } = useRpc();
  const { data: isBound, refetch } = useQuery(rewards.hasPersonalBinding.queryOptions());
  if (isBound !== false) return null;
  return (
    <Notice tone="info" action={<AuthorizeButton onAuthorized={() => void refetch()} />}>
      {t('referral.unbound')}
    </Notice>
  );
}

function ReferralPage({ onRetry }: { onRetry: () => void }) {
  const slot = `referral-${useId().replaceAll(/[^\w-]/g, '_')}`;
  const [isLoaded, setIsLoaded] = useState(false);
  const [isUnavailable, setIsUnavailable] = useState(false);
  const startTask = useStartMarketingTask();
  useSubscription(
    useRpc().rewards.embedReferralPage,
    { slot },
    {
      onData(event: ActivityPageEvent) {
        if (event.type === 'loaded') setIsLoaded(true);
        else if (event.type === 'unavailable') setIsUnavailable(true);
        else if (event.type === 'close') mainNavigation.navigate({ type: 'new-chat' });
        else if (event.type === 'start-task') startTask.mutate(event.parameters);
      },
      onError: () => setIsUnavailable(true),
    },
  );
  if (isUnavailable) {
    return (
      <Unavailable>
        <Button onClick={onRetry}>{t('common.retry')}</Button>
      </Unavailable>
    );
  }
  return (
    <div className="relative min-h-0 flex-1 overflow-hidden rounded-card border border-line">
      <GuestView slot={slot} label={t('referral.page')} onRetry={onRetry} />
      {!isLoaded && (
        <div className="absolute inset-0 bg-canvas p-6">
          <SkeletonLines label={t('design.loading')} />
        </div>
      )}
    </div>
  );
}
