import { useQuery } from '@tanstack/react-query';
import { useAtom } from 'jotai';
import { lazy } from 'react';
import * as z from 'zod/mini';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { storedAtom } from '#renderer/platform/storage/page-storage.ts';

const OnboardingTour = lazy(() => import('./onboarding-tour.tsx'));

/** The main process knows it too, for other browsers. It is asked only while this browser does not know. */
const isTourSeenAtom = storedAtom('onboarding-seen', z.boolean(), false);

/** Shows the tour once, after the first sign-in on this computer. */
export function OnboardingGate() {
  const { settings } = useRpc();
  const [isSeenHere, setIsSeenHere] = useAtom(isTourSeenAtom);
  const { data: isSeen } = useQuery({
    ...settings.isTourSeen.queryOptions(),
    enabled: !isSeenHere,
  });
  if (isSeenHere || isSeen !== false) return null;
  const end = (): void => {
    setIsSeenHere(true);
    // The page remembers it in any case.
    settings.rememberTour.mutate().catch(() => {});
  };
  return <OnboardingTour onEnd={end} />;
}
