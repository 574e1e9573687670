import { useQuery } from '@tanstack/react-query';
import { type ReactNode, useEffect, useEffectEvent } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { openExternal } from '#renderer/platform/design/open-external.ts';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useScreenTracking } from '#renderer/platform/identity/use-screen-tracking.ts';
import { ACCOUNT_SCREEN_EVENTS as EVENTS } from '#shared/tracking-events/account.ts';

type RewardKind = 'membership' | 'credits';

/** A text that is left out defaults to that of the reward's kind. */
interface RewardProps {
  open: boolean;
  pending?: boolean;
  brand?: ReactNode;
  title?: string;
  planTitle?: string;
  description?: string;
  hideDescription?: boolean;
  benefits?: readonly string[];
  showLimitedTime?: boolean;
  showCloseButton?: boolean;
  closeLabel?: string;
  actionLabel?: string;
  onAction?: () => void;
  onClose: () => void;
  /** These two belong to a reward that needs the cloud account to be linked first. */
  onLater?: () => void;
  onAuthorized?: () => void;
}

type KindProps = RewardProps & { kind: RewardKind };

const events = {
  membership: { shown: EVENTS.MEMBERSHIP_REWARD_EXP, claimed: EVENTS.MEMBERSHIP_REWARD_CLAIM_CLK },
  credits: { shown: EVENTS.CREDITS_REWARD_EXP, claimed: EVENTS.CREDITS_REWARD_CLAIM_CLK },
};

const bindingPollMs = 3000;

/** Offers a reward, either to claim at once or in return for linking the cloud account. */
export function RewardDialog({
  rewardType,
  ...props
}: RewardProps & { rewardType: RewardKind | `${RewardKind}Binding` }) {
  if (rewardType === 'membership' || rewardType === 'credits') {
    return <RewardClaimDialog {...props} kind={rewardType} />;
  }
  const kind = rewardType === 'membershipBinding' ? 'membership' : 'credits';
  return <RewardBindingDialog {...props} kind={kind} />;
}

function RewardClaimDialog(props: KindProps) {
  const { kind, open, pending, showCloseButton, closeLabel, actionLabel, onAction, onClose } =
    props;
  const track = useScreenTracking();
  useEffect(() => {
    if (open) track({ event_type: events[kind].shown });
  }, [open, kind, track]);
  const claim = (): void => {
    track({ event_type: events[kind].claimed });
    onAction?.();
  };
  return (
    <RewardFrame {...props}>
      {showCloseButton && <Button onClick={onClose}>{closeLabel ?? t('common.close')}</Button>}
      <Button kind="primary" isBusy={pending} onClick={claim}>
        {actionLabel ?? t(`desktopOnboarding.rewards.${kind}.action`)}
      </Button>
    </RewardFrame>
  );
}

/** The account is linked in the browser, so the dialog polls until the service confirms it. */
function RewardBindingDialog(props: KindProps) {
  const { open, onClose, onLater = onClose } = props;
  const { auth } = useRpc();
  const consoleUrl = useQuery(auth.getUsageScreen.queryOptions()).data?.tokenPlanUrl;
  const binding = useQuery({
    ...auth.getCloudAccountBinding.queryOptions(),
    enabled: open,
    refetchInterval: bindingPollMs,
  });
  const isAuthorized = open && binding.data?.isAuthenticated;
  const onAuthorized = useEffectEvent(() => props.onAuthorized?.());
  useEffect(() => {
    if (isAuthorized) onAuthorized();
  }, [isAuthorized]);
  return (
    <RewardFrame {...props}>
      <Button onClick={onLater}>{t('desktopOnboarding.rewards.later')}</Button>
      {consoleUrl && (
        <Button kind="primary" onClick={() => void openExternal(consoleUrl)}>
          {t('tokenPlan.action.account')}
        </Button>
      )}
    </RewardFrame>
  );
}

function RewardFrame(props: KindProps & { children: ReactNode }) {
  const { kind, open, brand, hideDescription, showLimitedTime, onClose, children } = props;
  const {
    title = t(`desktopOnboarding.rewards.${kind}.title`),
    planTitle = t(`desktopOnboarding.rewards.${kind}.planTitle`),
    description = t(`desktopOnboarding.rewards.${kind}.description`),
    benefits = t(`desktopOnboarding.rewards.${kind}.benefits`).split('\n'),
  } = props;
  return (
    <Dialog
      isOpen={open}
      onClose={onClose}
      title={title}
      description={hideDescription ? undefined : description}
      footer={children}
    >
      <p className="flex items-center gap-2 font-medium">
        {brand}
        {planTitle}
        {showLimitedTime && (
          <span className="rounded-full bg-sunken px-2 py-0.5 text-small font-normal text-muted">
            {t('desktopOnboarding.rewards.limitedTime')}
          </span>
        )}
      </p>
      <ul className="mt-2 list-disc pl-5">
        {benefits.map((benefit) => (
          <li key={benefit}>{benefit}</li>
        ))}
      </ul>
    </Dialog>
  );
}
