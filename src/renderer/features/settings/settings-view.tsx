import { useQueryErrorResetBoundary } from '@tanstack/react-query';
import { Suspense, useRef } from 'react';
import { useSettingsPages } from '#renderer/platform/workbench/window-layout.ts';
import { Select } from '#renderer/platform/design/select.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { contributionRegistry } from '#renderer/platform/workbench/contributions.ts';
import { ErrorBoundary } from '#renderer/platform/workbench/error-boundary.tsx';
import { MainHeader } from '#renderer/platform/workbench/main-header.tsx';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { MainView } from '#renderer/platform/workbench/navigation.ts';
import { SettingsNavigation } from './settings-navigation.tsx';

/** Renders the contributed settings pages, with their navigation at the side or, in a narrow window, on top. */
export default function SettingsView({ view }: { view: MainView<'settings'> }) {
  const pages = useSettingsPages();
  const queries = useQueryErrorResetBoundary();
  const scroller = useRef<HTMLDivElement>(null);
  const wanted = view.page;
  const page = pages.find(({ id }) => id === wanted) ?? pages[0];
  if (!page) return null;
  const { component: Page } = page;
  const sections = contributionRegistry
    .list('settingsSections')
    .filter((section) => section.page === page.id);
  const goTo = (id: string): void => {
    mainNavigation.navigate({ type: 'settings', page: id }, { replace: true });
    if (scroller.current) scroller.current.scrollTop = 0;
  };
  return (
    <>
      <MainHeader title={t('settings.title')} />
      <div
        ref={scroller}
        className="@container min-h-0 flex-1 overflow-y-auto [scrollbar-gutter:stable]"
      >
        <div className="flex gap-8 px-4 pb-8 @2xl:px-6">
          <SettingsNavigation pages={pages} currentId={page.id} onOpen={goTo} />
          <section aria-label={t(page.title)} className="w-full max-w-2xl min-w-0">
            <div className="pt-1 pb-5 @2xl:hidden">
              <Select
                isLabelHidden
                label={t('settings.title')}
                value={page.id}
                options={pages.map(({ id, title }) => ({ value: id, label: t(title) }))}
                onChange={goTo}
              />
            </div>
            <h2 className="hidden pt-1 pb-3 text-title font-semibold @2xl:block">
              {t(page.title)}
            </h2>
            <ErrorBoundary
              subject={page}
              fallback={(error, retry) => (
                <ErrorState
                  error={error}
                  onRetry={() => {
                    queries.reset();
                    retry();
                  }}
                />
              )}
            >
              <Suspense fallback={<SkeletonLines label={t('design.loading')} />}>
                <Page />
                {sections.map(({ id, component: Section }) => (
                  <Section key={id} />
                ))}
              </Suspense>
            </ErrorBoundary>
          </section>
        </div>
      </div>
    </>
  );
}
