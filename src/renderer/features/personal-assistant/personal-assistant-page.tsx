import { RotateCw } from 'lucide-react';
import { useEffect } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { useFeatureFlag } from '#renderer/platform/configuration/feature-flags.ts';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSpaceScope } from '#renderer/platform/spaces/use-space-scope.ts';
import { ErrorBoundary } from '#renderer/platform/workbench/error-boundary.tsx';
import { MainHeader } from '#renderer/platform/workbench/main-header.tsx';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { MainView } from '#renderer/platform/workbench/navigation.ts';
import { personalAssistantFlag } from '#shared/spaces/flag.ts';
import { isReady } from './assistant-client.ts';
import { describeAssistantError, describeProfileError } from './assistant-errors.ts';
import { OnboardingView } from './onboarding-view.tsx';
import { PersonalAssistantPanel } from './personal-assistant-panel.tsx';
import { useAssistantProfile } from './use-profile.ts';

interface PersonalAssistantPageProps {
  view?: MainView<'personal-assistant'>;
  /** False while something else covers the page. */
  active?: boolean;
}

/** Shows the user's assistant, or helps to create it. */
export default function PersonalAssistantPage({ active = true }: PersonalAssistantPageProps) {
  const session = usePageSession();
  const { userId } = useSpaceScope();
  const isOffered = useFeatureFlag(personalAssistantFlag);
  const { data: profile, error, isSuccess, isError, isFetching, refetch } = useAssistantProfile();
  const isBlocked = isSuccess && !isOffered;
  useEffect(() => {
    if (active && isBlocked) mainNavigation.leave({ type: 'personal-assistant' });
  }, [active, isBlocked]);
  if (isBlocked) return null;
  if ((isError && !profile) || userId === '') {
    return (
      <>
        <MainHeader title={t('personalAssistant.title')} />
        <div
          role={isFetching ? 'status' : 'alert'}
          className="mx-auto w-full max-w-[46rem] px-4 pt-2"
        >
          <Notice
            tone="warning"
            action={
              <Button icon={RotateCw} isBusy={isFetching} onClick={() => void refetch()}>
                {t('personalAssistant.retry')}
              </Button>
            }
          >
            {t('personalAssistant.identityRequired')}
            {error && (
              <span className="mt-1 block text-small">
                {describeProfileError(error, t)} ({describeAssistantError(error)})
              </span>
            )}
          </Notice>
        </div>
      </>
    );
  }
  if (!profile) {
    return (
      <>
        <MainHeader title={t('personalAssistant.title')} />
        <div className="mx-auto w-full max-w-[46rem] flex-1 p-6">
          <SkeletonLines label={t('design.loading')} count={4} />
        </div>
      </>
    );
  }
  return (
    <ErrorBoundary key={session.scope.activationId}>
      {isReady(profile) ? (
        <PersonalAssistantPanel key={profile.assistant.space_id} profile={profile} />
      ) : (
        <OnboardingView profile={profile} />
      )}
    </ErrorBoundary>
  );
}
