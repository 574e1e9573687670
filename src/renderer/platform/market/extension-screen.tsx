import type { ReactNode } from 'react';
import { appsFlag, appsInSidebarFlag } from '#shared/apps/flags.ts';
import { readFeatureFlag } from '#shared/feature-flags.ts';
import { workbenchesFlag } from '#shared/workbenches/flag.ts';
import { useFeatureFlags } from '../configuration/feature-flags.ts';
import { t } from '../locale/t.ts';
import { MainHeader } from '../workbench/main-header.tsx';
import { mainNavigation } from '../workbench/main-navigation.ts';
import { useSystemViews } from '../workbench/window-layout.ts';
import { MarketIconGradient } from './stacked-icon.tsx';

const kinds = [
  { type: 'skills', title: 'skills.title' },
  { type: 'plugins', title: 'plugins.title' },
  { type: 'office-apps', title: 'apps.title' },
  { type: 'workbench-market', title: 'workbenchMarket.title' },
] as const;

interface ExtensionScreenProps {
  kind: (typeof kinds)[number]['type'];
  children: ReactNode;
}

/** The frame of the screens for skills, plugins and applications, with the switch between them. */
export function ExtensionScreen({ kind, children }: ExtensionScreenProps) {
  const hasOwnEntry = readFeatureFlag(useFeatureFlags(), appsInSidebarFlag) === true;
  const isSeparate = kind === 'office-apps' && hasOwnEntry;
  return (
    <>
      <MainHeader title={t(isSeparate ? 'apps.title' : 'extensions.title')} />
      <div className="min-h-0 flex-1 overflow-y-auto [scrollbar-gutter:stable]">
        <div className="mx-auto w-full max-w-4xl px-6 pt-2 pb-8">
          <MarketIconGradient />
          {!isSeparate && (
            <div className="mb-4 flex">
              <ExtensionSwitch kind={kind} />
            </div>
          )}
          {children}
        </div>
      </div>
    </>
  );
}

/** Leads from one kind of extension to the others. Renders nothing on any other screen. */
export function ExtensionSwitch({ kind }: { kind: string | undefined }) {
  const flags = useFeatureFlags();
  const resolveView = useSystemViews();
  if (kinds.every(({ type }) => type !== kind)) return null;
  const hasOwnEntry = readFeatureFlag(flags, appsInSidebarFlag) === true;
  const listsApps = readFeatureFlag(flags, appsFlag) === true && !hasOwnEntry;
  // Beside other applications, the workbenches are on their page.
  const hasApps = readFeatureFlag(flags, appsFlag) === true;
  const listsWorkbenches = readFeatureFlag(flags, workbenchesFlag) === true && !hasApps;
  const isShown = { 'office-apps': listsApps, 'workbench-market': listsWorkbenches };
  const shown = kinds.filter(
    ({ type }) => !(type in isShown) || isShown[type as keyof typeof isShown],
  );
  return (
    <nav
      aria-label={t('extensions.kind')}
      className="inline-flex gap-0.5 rounded-control bg-sunken p-0.5"
    >
      {shown.map(({ type, title }) => (
        <button
          key={type}
          type="button"
          {...(type === kind && { 'aria-current': 'page' })}
          className="h-7 rounded-[6px] px-3 text-muted transition-colors hover:text-ink aria-[current=page]:bg-raised aria-[current=page]:font-medium aria-[current=page]:text-ink aria-[current=page]:shadow-[0_0_0_1px_var(--line)]"
          onClick={() => mainNavigation.navigate(resolveView({ type }))}
        >
          {t(title)}
        </button>
      ))}
    </nav>
  );
}
