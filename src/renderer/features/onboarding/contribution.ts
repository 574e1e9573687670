import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { OnboardingGate } from './onboarding-gate.tsx';

export const onboardingContribution: WorkbenchContribution = {
  id: 'workbench.contrib.onboarding',
  render: { 'global-dialogs': OnboardingGate },
};
