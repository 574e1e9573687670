import { useAtom } from 'jotai';
import { lazy } from 'react';
import * as z from 'zod';
import { storedAtom } from '#renderer/platform/storage/page-storage.ts';

const OnboardingTour = lazy(() => import('./onboarding-tour.tsx'));

const isTourSeenAtom = storedAtom('onboarding-seen', z.boolean(), false);

/** Shows the tour once, after the first sign-in on this computer. */
export function OnboardingGate() {
  const [isSeen, setIsSeen] = useAtom(isTourSeenAtom);
  return isSeen ? null : <OnboardingTour onEnd={() => setIsSeen(true)} />;
}
