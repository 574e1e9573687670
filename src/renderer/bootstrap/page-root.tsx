import { QueryClientProvider, type QueryClient } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import { Fragment, useLayoutEffect, type ReactNode } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { replaceStartScreen } from '#renderer/platform/desktop/start-screen.ts';
import { ConfirmHost } from '#renderer/platform/design/confirm.tsx';
import { failureText } from '#renderer/platform/design/failure-text.ts';
import { ToastHost } from '#renderer/platform/design/toast.tsx';
import { TooltipProvider } from '#renderer/platform/design/tooltip.tsx';
import {
  PageServicesContext,
  type PageServices,
} from '#renderer/platform/identity/page-context.ts';
import { loadedTextsAtom } from '#renderer/platform/locale/loaded-texts.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { ErrorBoundary } from '#renderer/platform/workbench/error-boundary.tsx';
import { getLocalizedDisplayName } from '#shared/profile/product.ts';

interface PageRootProps {
  services: PageServices;
  queryClient: QueryClient;
  children: ReactNode;
}

/** Provides the contexts, dialogs and toasts that every window needs. */
export function PageRoot({ services, queryClient, children }: PageRootProps) {
  const { language } = useAtomValue(loadedTextsAtom);
  // Set a default title until a screen sets its own.
  useLayoutEffect(() => {
    document.documentElement.lang = language;
    document.title = getLocalizedDisplayName([language]);
  }, [language]);
  return (
    <ErrorBoundary fallback={(error) => <FailedPage error={error} />}>
      <QueryClientProvider client={queryClient}>
        <PageServicesContext value={services}>
          <TooltipProvider>
            {/* Texts are read during render, so a change of language remounts everything. */}
            <Fragment key={language}>
              {children}
              <ConfirmHost />
              <ToastHost />
            </Fragment>
          </TooltipProvider>
        </PageServicesContext>
      </QueryClientProvider>
    </ErrorBoundary>
  );
}

function FailedPage({ error }: { error: unknown }) {
  useLayoutEffect(() => replaceStartScreen(), []);
  return (
    <div role="alert" className="flex h-full flex-col items-center justify-center gap-4 p-6">
      <p className="max-w-sm text-center">{failureText(error)}</p>
      <Button onClick={() => window.location.reload()}>{t('workbench.reload')}</Button>
    </div>
  );
}
