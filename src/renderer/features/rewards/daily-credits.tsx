import { useQuery, useQueryClient } from '@tanstack/react-query';
import { Coins } from 'lucide-react';
import { useState } from 'react';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { RewardCard } from './reward-card.tsx';

/** Has the credits of the day granted at the user's first visit, and says how many there were. */
export default function DailyCredits() {
  const { rpc, scope } = usePageSession();
  const queryClient = useQueryClient();
  const [day] = useState(() => new Date().toDateString());
  const queryKey = ['daily-credits', scope.activationId, day];
  const { data } = useQuery({
    queryKey,
    queryFn: () => rpc.rewards.claimDailyCredits.mutate(),
    staleTime: Infinity,
    gcTime: Infinity,
    retry: false,
  });
  if (data?.status !== 'granted' || data.credits === 0) return null;
  return (
    <RewardCard
      icon={Coins}
      title={t('dailyCredits.title')}
      text={t('dailyCredits.granted', { count: data.credits })}
      onClose={() => queryClient.setQueryData(queryKey, { status: 'already_granted', credits: 0 })}
    />
  );
}
