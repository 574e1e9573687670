import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { Gift } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { isIdentityStale } from '#renderer/platform/rpc/error-classifiers.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { PromotionView } from '#shared/promotion/records.ts';
import { ChooseExample, failureTexts } from './choose-example.tsx';
import { ClosableCard } from './closable-card.tsx';
import { RewardDialog } from './reward-dialog.tsx';

const refreshMs = 30_000;

/** Shows the user's next step in the campaign, above the message box of a new task. */
export default function PromotionCard() {
  const { desktopPromotion } = useRpc().operation;
  const { data } = useQuery({
    ...desktopPromotion.inspect.queryOptions({}),
    // The user may link the account elsewhere, and the service takes its time for the reward.
    refetchInterval({ state }) {
      const { waitingFor } = state.data ?? {};
      return waitingFor === 'binding' || waitingFor === 'grant' ? refreshMs : false;
    },
  });
  const Step = data && steps[data.stage];
  return Step ? <Step view={data} /> : null;
}

interface StepProps {
  view: PromotionView;
}

const steps: Partial<Record<PromotionView['stage'], (props: StepProps) => ReactNode>> = {
  identity: SwitchIdentity,
  choose: Choose,
  replay: Replay,
  binding: LinkAccount,
  claim: Claim,
  granted: Granted,
};

function StepCard({ view, text, children }: StepProps & { text: string; children?: ReactNode }) {
  const { campaignId = '', stage } = view;
  return (
    <ClosableCard id={`${campaignId} ${stage}`} title={t('promotion.title')} icon={Gift}>
      <p className="min-w-40 flex-1 wrap-anywhere">{text}</p>
      {children}
    </ClosableCard>
  );
}

function SwitchIdentity({ view }: StepProps) {
  const { desktopPromotion } = useRpc().operation;
  const change = useMutation({
    mutationFn: () => desktopPromotion.switchToPersonalIdentity.mutate(),
    meta: { showsFailure: true },
    // A switch that succeeds ends this page session, which fails its calls as stale.
    onError: (error) =>
      isIdentityStale(error) ||
      showErrorToast(error, { IDENTITY_SWITCH_TASKS_RUNNING: 'auth.switch.tasksStarted' }),
  });
  return (
    <StepCard view={view} text={t('promotion.identity')}>
      <Button size="small" isBusy={change.isPending} onClick={() => change.mutate()}>
        {t('promotion.identity.action')}
      </Button>
    </StepCard>
  );
}

function Choose({ view }: StepProps) {
  const { roles = [] } = view;
  const [isOpen, setIsOpen] = useState(false);
  return (
    <StepCard view={view} text={t('promotion.choose')}>
      <Button size="small" onClick={() => setIsOpen(true)}>
        {t('promotion.choose.action')}
      </Button>
      {isOpen && (
        <ChooseExample
          roles={roles}
          title={t('promotion.choose.title')}
          description={t('promotion.choose.text')}
          onClose={() => setIsOpen(false)}
        />
      )}
    </StepCard>
  );
}

function Replay({ view }: StepProps) {
  const { replay, waitingFor } = view;
  const { desktopPromotion } = useRpc().operation;
  const { isFetching, refetch } = useQuery({
    ...desktopPromotion.inspect.queryOptions({}),
    enabled: false,
  });
  if (!replay) return null;
  const { title, chatId } = replay;
  if (waitingFor === 'probe') {
    const check = async (): Promise<void> => {
      const { error } = await refetch();
      if (error) showErrorToast(error, failureTexts);
    };
    return (
      <StepCard view={view} text={t('promotion.probe')}>
        <Button size="small" isBusy={isFetching} onClick={() => void check()}>
          {t('promotion.probe.action')}
        </Button>
      </StepCard>
    );
  }
  return (
    <StepCard view={view} text={t('promotion.replay', { title })}>
      <Button size="small" onClick={() => mainNavigation.navigate({ type: 'chat', chatId })}>
        {t('promotion.replay.action')}
      </Button>
    </StepCard>
  );
}

function LinkAccount({ view }: StepProps) {
  const { rewardKind = 'membership' } = view;
  const { desktopPromotion } = useRpc().operation;
  const queryClient = useQueryClient();
  const [isOpen, setIsOpen] = useState(false);
  const close = (): void => setIsOpen(false);
  return (
    <StepCard view={view} text={t(`promotion.binding.${rewardKind}`)}>
      <Button size="small" onClick={() => setIsOpen(true)}>
        {t('promotion.binding.action')}
      </Button>
      <RewardDialog
        rewardType={`${rewardKind}Binding`}
        open={isOpen}
        description={t(`promotion.binding.${rewardKind}`)}
        onClose={close}
        onAuthorized={() => {
          close();
          void queryClient.invalidateQueries(desktopPromotion.inspect.queryFilter());
        }}
      />
    </StepCard>
  );
}

function Claim({ view }: StepProps) {
  const { rewardKind = 'membership', waitingFor } = view;
  const { desktopPromotion } = useRpc().operation;
  const queryClient = useQueryClient();
  const [isOpen, setIsOpen] = useState(false);
  const claim = useMutation({
    mutationFn: () => desktopPromotion.claim.mutate(),
    meta: { showsFailure: true },
    onError: (error) => showErrorToast(error, failureTexts),
    onSuccess: (view) => queryClient.setQueryData(desktopPromotion.inspect.queryKey({}), view),
  });
  if (waitingFor === 'grant') return <StepCard view={view} text={t('promotion.granting')} />;
  return (
    <StepCard view={view} text={t(`promotion.claim.${rewardKind}`)}>
      <Button kind="primary" size="small" onClick={() => setIsOpen(true)}>
        {t('promotion.claim.action')}
      </Button>
      <RewardDialog
        rewardType={rewardKind}
        open={isOpen}
        pending={claim.isPending}
        onAction={() => claim.mutate()}
        onClose={() => setIsOpen(false)}
      />
    </StepCard>
  );
}

function Granted({ view }: StepProps) {
  if (!view.benefit) return null;
  const { type, credits, months } = view.benefit;
  const count = type === 'credits' ? credits : months;
  const text = count ? t(`promotion.granted.${type}`, { count }) : t('promotion.granted');
  return <StepCard view={view} text={text} />;
}
