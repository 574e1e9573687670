import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { Coins } from 'lucide-react';
import { useEffect } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { CopyButton } from '#renderer/platform/design/copy-button.tsx';
import { getDesktopApi } from '#renderer/platform/desktop/desktop-api.ts';
import { toast } from '#renderer/platform/design/toast.tsx';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { ClosableCard } from './closable-card.tsx';

/** Shows the credits that the user has earned, the daily check-in and the invitation link. */
export default function CreditsCard() {
  const { scope } = usePageSession();
  const queryClient = useQueryClient();
  const api = getDesktopApi();
  const keyOf = (part: string) => ['credits-card', scope.activationId, part];
  const runtime = useQuery({
    queryKey: keyOf('runtime'),
    queryFn: async () => (await api.getCreditsGrowthCardRuntime?.()) ?? {},
  });
  const link = useQuery({
    queryKey: keyOf('link'),
    queryFn: async () => (await api.getCreditsGrowthCardInviteLink?.()) ?? {},
  });
  const checkIn = useMutation({
    mutationFn: async () => api.claimDailyCheckIn?.(scope),
    onSuccess(answer) {
      if (answer?.dailyCheckIn?.status !== 'CLAIMED') toast.error(t('creditsCard.checkIn.failed'));
    },
    onSettled: () => queryClient.invalidateQueries({ queryKey: keyOf('runtime') }),
  });
  // Another window, or a new day, may have changed the numbers.
  useEffect(() => {
    const refresh = () => void queryClient.invalidateQueries({ queryKey: ['credits-card'] });
    window.addEventListener('focus', refresh);
    return () => window.removeEventListener('focus', refresh);
  }, [queryClient]);

  const { credits, dailyCheckIn } = runtime.data ?? {};
  const { inviteUrl, invitationCode } = link.data ?? {};
  const invitation = inviteUrl ?? invitationCode;
  const isOpen = dailyCheckIn?.status === 'AVAILABLE';
  const streak = dailyCheckIn?.currentStreakDays ?? 0;
  if (!credits && !invitation && !isOpen && streak === 0) return null;
  return (
    <ClosableCard id="credits" title={t('creditsCard.title')} icon={Coins}>
      <div className="min-w-40 flex-1">
        <p>{credits ? t('creditsCard.earned', { count: credits }) : t('creditsCard.earn')}</p>
        {streak > 0 && (
          <p className="text-small text-muted">{t('creditsCard.streak', { count: streak })}</p>
        )}
      </div>
      {invitation && (
        <span className="flex min-w-0 items-center gap-1 text-small text-muted">
          <span className="truncate">
            {t(inviteUrl ? 'creditsCard.invite' : 'creditsCard.code')}
          </span>
          <CopyButton
            text={() => invitation}
            label={t(inviteUrl ? 'creditsCard.invite.copy' : 'creditsCard.code.copy')}
          />
        </span>
      )}
      {isOpen && (
        <Button size="small" isBusy={checkIn.isPending} onClick={() => checkIn.mutate()}>
          {dailyCheckIn.rewardCredits
            ? t('creditsCard.checkIn.credits', { count: dailyCheckIn.rewardCredits })
            : t('creditsCard.checkIn')}
        </Button>
      )}
    </ClosableCard>
  );
}
