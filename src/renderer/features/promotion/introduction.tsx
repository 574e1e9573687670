import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useAtom } from 'jotai';
import { type ComponentProps, useEffect, useEffectEvent, useState } from 'react';
import {
  useIdentityReading,
  usePageServices,
  usePageSession,
  useRpc,
} from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { useTour } from '#renderer/platform/workbench/use-tour.ts';
import type { StartupScreenDecision } from '#shared/promotion/records.ts';
import { ChooseExample } from './choose-example.tsx';
import { recoverOnboarding, resumedStartupScreenAtom } from './recovery.ts';

const beginTimeoutMs = 3000;

/** Introduces the campaign once, to those who can take part. */
export default function Introduction() {
  const { desktopPromotion } = useRpc().operation;
  const { scope } = usePageSession();
  const queryClient = useQueryClient();
  const { isSeen: isTourSeen } = useTour();
  // A campaign that begins later must not interrupt the user. The card offers it too.
  const [isAtWork] = useState(() => mainNavigation.getCurrent().type !== 'new-chat');
  const [resumed, setResumed] = useAtom(resumedStartupScreenAtom);
  const queryKey = [scope.activationId, 'promotion-introduction'];
  const decision = useQuery({
    queryKey,
    queryFn: async (): Promise<StartupScreenDecision> =>
      // What has not begun is offered again at the next start.
      isWriting()
        ? { state: 'skip', bundledRollout: false }
        : desktopPromotion.beginStartupScreen.mutate({ deadline: Date.now() + beginTimeoutMs }),
    // A new user sees the tour first.
    enabled: isTourSeen === true && !isAtWork,
    staleTime: Infinity,
    gcTime: Infinity,
    retry: false,
  });
  useResumedIntroduction();
  useSubscription(desktopPromotion.onChanged, undefined, {
    onData() {
      void queryClient.invalidateQueries(desktopPromotion.inspect.queryFilter());
      if (decision.data?.state === 'wait-for-admission') void decision.refetch();
    },
  });
  const isOwn =
    resumed && 'activationId' in resumed.owner && resumed.owner.activationId === scope.activationId;
  const screen = isOwn ? resumed.screen : decision.data?.screen;
  const isShown = screen !== undefined;
  const { data } = useQuery({
    ...desktopPromotion.inspect.queryOptions({}),
    enabled: isShown,
  });
  if (!isShown || data?.stage !== 'choose' || !data.roles) return null;
  const forget = (): void => {
    // Kept in the cache, because this component begins anew whenever the configuration has been read again.
    queryClient.setQueryData<StartupScreenDecision>(
      queryKey,
      (last) => last && { state: 'skip', bundledRollout: last.bundledRollout },
    );
    setResumed(undefined);
  };
  const settle = (outcome: 'complete' | 'dismissed'): void => {
    forget();
    // The screen has been begun, so that it does not come back in any case.
    desktopPromotion.settleStartupScreen.mutate({ token: screen.token, outcome }).catch(() => {});
  };
  return (
    <OpenUnlessWriting
      onMissed={forget}
      roles={data.roles}
      title={t('promotion.introduction.title')}
      description={t('promotion.introduction.text')}
      onClose={() => settle('dismissed')}
      onChosen={() => settle('complete')}
    />
  );
}

interface OpenUnlessWritingProps extends ComponentProps<typeof ChooseExample> {
  /** Called instead of opening the dialog over a text that the user is writing. */
  onMissed: () => void;
}

function OpenUnlessWriting({ onMissed, ...dialog }: OpenUnlessWritingProps) {
  const [isMissed] = useState(isWriting);
  const miss = useEffectEvent(onMissed);
  useEffect(() => {
    if (isMissed) miss();
  }, [isMissed]);
  return isMissed ? null : <ChooseExample isUnexpected {...dialog} />;
}

/** Returns whether the user is in the middle of a text, which no dialog may interrupt. */
function isWriting(): boolean {
  const field = document.activeElement;
  const isText = field instanceof HTMLTextAreaElement || field instanceof HTMLInputElement;
  return isText && field.value !== '';
}

/** Continues the introduction after a member of an organisation has switched to their personal identity. */
function useResumedIntroduction(): void {
  const { desktopPromotion } = useRpc().operation;
  const { identity } = usePageServices();
  const { identityKey } = usePageSession().scope;
  const reading = useIdentityReading();
  const userId = (reading.kind === 'known' && reading.account.userId) || undefined;
  const recover = useEffectEvent(() =>
    recoverOnboarding(
      { identityKey, userId, enabled: true },
      {
        identity,
        beginStartupScreen: (request) => desktopPromotion.beginStartupScreen.mutate(request),
      },
    ),
  );
  useEffect(() => recover(), [identityKey]);
}
