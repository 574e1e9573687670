import { SearchX } from 'lucide-react';
import type { ReactNode } from 'react';
import { appsFlag } from '#shared/apps/flags.ts';
import { readFeatureFlag } from '#shared/feature-flags.ts';
import { workbenchesFlag } from '#shared/workbenches/flag.ts';
import { useFeatureFlags } from '../configuration/feature-flags.ts';
import { Button } from '../design/button.tsx';
import { EmptyState } from '../design/states.tsx';
import { t } from '../locale/t.ts';
import { MainHeader } from '../workbench/main-header.tsx';
import { mainNavigation } from '../workbench/main-navigation.ts';
import { useHiddenSidebarIds } from '../workbench/use-sidebar-entries.ts';
import { useSystemViews, useWindowLayout } from '../workbench/window-layout.ts';
import { useMatchCounts } from './add-on-search.ts';
import { MarketIconGradient } from './stacked-icon.tsx';

const kinds = [
  { type: 'connectors', title: 'connectors.title' },
  { type: 'office-apps', title: 'apps.title' },
  { type: 'skills', title: 'skills.title' },
  { type: 'plugins', title: 'plugins.title' },
  { type: 'workbench-market', title: 'workbenchMarket.title' },
] as const;

interface ExtensionScreenProps {
  kind: (typeof kinds)[number]['type'];
  children: ReactNode;
}

/** The frame of the screens for everything that can be added, with the switch between them. */
export function ExtensionScreen({ kind, children }: ExtensionScreenProps) {
  return (
    <>
      <MainHeader title={t('extensions.title')} />
      <div className="min-h-0 flex-1 overflow-y-auto [scrollbar-gutter:stable]">
        <div className="mx-auto w-full max-w-4xl px-6 pt-2 pb-8">
          <MarketIconGradient />
          <div className="mb-4 flex">
            <ExtensionSwitch kind={kind} />
          </div>
          {children}
        </div>
      </div>
    </>
  );
}

/** Leads from one kind of extension to the others. Renders nothing on any other screen. */
export function ExtensionSwitch({ kind }: { kind: string | undefined }) {
  const shown = useShownKinds(kind);
  if (kinds.every(({ type }) => type !== kind)) return null;
  return (
    <nav
      aria-label={t('extensions.kind')}
      className="inline-flex gap-0.5 rounded-control bg-sunken p-0.5"
    >
      {shown.map(({ type, name, matches, open }) => (
        <button
          key={type}
          type="button"
          {...(type === kind && { 'aria-current': 'page' })}
          className="h-7 rounded-[6px] px-3 text-muted transition-colors hover:text-ink aria-[current=page]:bg-raised aria-[current=page]:font-medium aria-[current=page]:text-ink aria-[current=page]:shadow-[0_0_0_1px_var(--line)]"
          onClick={open}
        >
          {name}
          {matches && <span className="ml-1.5 text-small text-muted">{matches}</span>}
        </button>
      ))}
    </nav>
  );
}

/** Says that a market has no match, and leads to the other kinds of extensions that have one. */
export function NoMatch({ kind }: Pick<ExtensionScreenProps, 'kind'>) {
  const others = useShownKinds(kind).filter(({ matches = '0' }) => matches !== '0');
  const text = others.length > 0 ? 'market.noMatch.others' : 'market.noMatch.text';
  return (
    <EmptyState icon={SearchX} title={t('market.noMatch')} text={t(text)}>
      {others.length > 0 && (
        <div className="flex gap-2">
          {others.map(({ type, name, matches, open }) => (
            <Button key={type} onClick={open}>{`${name} (${matches})`}</Button>
          ))}
        </div>
      )}
    </EmptyState>
  );
}

/** Returns the kinds that the user can reach, and how many of each match the search. */
function useShownKinds(current: string | undefined) {
  const flags = useFeatureFlags();
  const resolveView = useSystemViews();
  const hiddenIds = useHiddenSidebarIds();
  const names = useWindowLayout()?.names ?? {};
  const matches: Partial<Record<string, string>> = useMatchCounts(current);
  // Beside other applications, the workbenches are on their page.
  const hasApps = readFeatureFlag(flags, appsFlag) === true;
  const listsWorkbenches = readFeatureFlag(flags, workbenchesFlag) === true && !hasApps;
  const isShown = {
    connectors: !hiddenIds.includes('connectors'),
    'office-apps': hasApps && !hiddenIds.includes('officeApps'),
    skills: !hiddenIds.includes('skills'),
    plugins: !hiddenIds.includes('skills'),
    'workbench-market': listsWorkbenches,
  };
  return kinds
    .filter(({ type }) => isShown[type])
    .map(({ type, title }) => ({
      type,
      name: names[type === 'office-apps' ? 'officeApps' : type] ?? t(title),
      matches: matches[type],
      open: () => void mainNavigation.navigate(resolveView({ type })),
    }));
}
