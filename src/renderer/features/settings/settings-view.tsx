import { Suspense } from 'react';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { contributionRegistry } from '#renderer/platform/workbench/contributions.ts';
import { MainHeader } from '#renderer/platform/workbench/main-header.tsx';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { MainView } from '#renderer/platform/workbench/navigation.ts';
import { SidebarItem } from '#renderer/platform/workbench/sidebar-item.tsx';

/** The settings pages that features have added, with a list of them at the side. */
export default function SettingsView({ view }: { view: MainView<'settings'> }) {
  const pages = contributionRegistry.settingsPages;
  const page = pages.find(({ id }) => id === view.page) ?? pages[0];
  if (!page) return null;
  const { component: Page } = page;
  return (
    <>
      <MainHeader title={t('settings.title')} />
      <div className="flex min-h-0 flex-1 flex-col gap-x-8 overflow-y-auto px-4 pb-8 md:flex-row md:px-6">
        <nav
          aria-label={t('settings.title')}
          className="flex shrink-0 gap-0.5 overflow-x-auto py-2 md:sticky md:top-0 md:w-44 md:flex-col md:self-start"
        >
          {pages.map(({ id, title, icon }) => (
            <SidebarItem
              key={id}
              icon={icon}
              label={t(title)}
              isActive={id === page.id}
              className="w-auto shrink-0"
              onClick={() =>
                mainNavigation.navigate({ type: 'settings', page: id }, { replace: true })
              }
            />
          ))}
        </nav>
        <section aria-label={t(page.title)} className="w-full max-w-2xl">
          <h2 className="pt-1 pb-4 text-heading font-semibold">{t(page.title)}</h2>
          <Suspense fallback={<SkeletonLines label={t('design.loading')} />}>
            <Page />
          </Suspense>
        </section>
      </div>
    </>
  );
}
