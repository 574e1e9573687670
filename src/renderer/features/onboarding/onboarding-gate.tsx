import { lazy } from 'react';
import { useTour } from '#renderer/platform/workbench/use-tour.ts';

const OnboardingTour = lazy(() => import('./onboarding-tour.tsx'));

/** Shows the tour once, after the first sign-in on this computer. */
export function OnboardingGate() {
  const { isSeen, end } = useTour();
  return isSeen === false && <OnboardingTour onEnd={end} />;
}
