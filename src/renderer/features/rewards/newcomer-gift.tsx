import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useAtom } from 'jotai';
import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { AuthorizeButton } from './authorize-button.tsx';
import { closedStepOf, useNewcomerRequest } from './newcomer-request.ts';
import { RewardCard } from './reward-card.tsx';

const failureTexts = {
  PROMOTION_POLICY_PAUSED: 'rewards.unavailable',
  REWARD_REQUEST_FAILED: 'rewards.failure',
  REWARD_UNAVAILABLE: 'rewards.unavailable',
} as const;

/** Leads guests of other users to their welcome gift. */
export default function NewcomerGift() {
  const { rpc, scope } = usePageSession();
  const { rewards } = rpc;
  const queryClient = useQueryClient();
  const [request, setRequest] = useNewcomerRequest();
  const [closedStep, setClosedStep] = useAtom(closedStepOf(scope.identityKey));
  const [hasClaimed, setHasClaimed] = useState(false);
  const { data: benefit } = useQuery(rewards.getNewcomerBenefit.queryOptions(request));
  const refresh = () => queryClient.invalidateQueries(rewards.getNewcomerBenefit.queryFilter());
  const claim = useMutation({
    mutationFn: () =>
      rewards.claimNewcomerBenefit.mutate({ ...request, requestId: benefit?.requestId }),
    meta: { showsFailure: true },
    onMutate() {
      setHasClaimed(true);
      setClosedStep('');
    },
    onError: (error) => showErrorToast(error, failureTexts),
    // The gift may be granted although the answer got lost.
    onSettled: refresh,
  });
  const linkShop = useMutation({
    mutationFn: () => rewards.startShopBinding.mutate(),
    meta: { showsFailure: true },
    onSuccess() {
      setRequest({ ...request, requestId: benefit?.requestId });
      mainNavigation.navigate({ type: 'referral' });
    },
    onError: (error) => showErrorToast(error, failureTexts),
  });
  if (!benefit || benefit.status === closedStep) return null;
  const title = t('newcomer.title');
  const close = (): void => setClosedStep(benefit.status);
  switch (benefit.status) {
    case 'cloud_account_required':
      return (
        <RewardCard title={title} text={t('newcomer.cloudAccount')} onClose={close}>
          <AuthorizeButton onAuthorized={() => void refresh()} />
        </RewardCard>
      );
    case 'shop_required':
      return (
        <RewardCard title={title} text={t('newcomer.shop')} onClose={close}>
          <Button size="small" isBusy={linkShop.isPending} onClick={() => linkShop.mutate()}>
            {t('newcomer.shop.action')}
          </Button>
        </RewardCard>
      );
    case 'available': {
      const { credits: count } = benefit;
      const text =
        count === undefined ? t('newcomer.available') : t('newcomer.available.credits', { count });
      return (
        <RewardCard title={title} text={text} onClose={close}>
          <Button
            kind="primary"
            size="small"
            isBusy={claim.isPending}
            onClick={() => claim.mutate()}
          >
            {t('newcomer.claim')}
          </Button>
        </RewardCard>
      );
    }
    case 'granted':
      return (
        hasClaimed && <RewardCard title={title} text={t('newcomer.granted')} onClose={close} />
      );
    case 'none':
      return null;
  }
}
