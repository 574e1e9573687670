import { Suspense, useEffect, useReducer } from 'react';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { contributionRegistry } from '#renderer/platform/workbench/contributions.ts';
import { ErrorBoundary } from '#renderer/platform/workbench/error-boundary.tsx';
import { MainHeader } from '#renderer/platform/workbench/main-header.tsx';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { type MainViewType, useMainView } from '#renderer/platform/workbench/navigation.ts';

/** Renders the current main view. */
export function MainArea() {
  const view = useMainView(mainNavigation);
  const contributed = contributionRegistry.view(view.type);
  const [, update] = useReducer((count: number) => count + 1, 0);
  return (
    <main className="flex min-w-0 flex-1 flex-col">
      <ErrorBoundary
        subject={view}
        fallback={(error, retry) => (
          <>
            <MainHeader />
            <ErrorState error={error} onRetry={retry} />
          </>
        )}
      >
        <Suspense fallback={<LoadingView type={view.type} onLoaded={update} />}>
          {contributed && <contributed.component view={view} />}
        </Suspense>
      </ErrorBoundary>
    </main>
  );
}

interface LoadingViewProps {
  type: MainViewType;
  onLoaded: () => void;
}

function LoadingView({ type, onLoaded }: LoadingViewProps) {
  // React keeps this for 300 ms, however soon the view has loaded, unless an update renders the view before.
  useEffect(() => {
    // The error boundary shows why a view did not load.
    contributionRegistry.preloadView(type).then(onLoaded, () => {});
  }, [type, onLoaded]);
  return (
    <>
      <MainHeader />
      <div className="mx-auto w-full max-w-[46rem] p-6">
        <SkeletonLines label={t('design.loading')} count={4} />
      </div>
    </>
  );
}
