import { AppWindow } from 'lucide-react';
import { readFeatureFlag } from '#shared/feature-flags.ts';
import { useFeatureFlags } from '../configuration/feature-flags.ts';
import { useSystemViews, useWindowLayout } from './window-layout.ts';
import { t } from '../locale/t.ts';
import { contributionRegistry, type SidebarEntry } from './contributions.ts';

type ShownEntry = Omit<SidebarEntry, 'title'> & { label: string };

/**
 * Returns the entries that the profile shows, in its order. Those that it does not name follow, and then the web
 * applications of the organisation.
 */
export function useSidebarEntries(): ShownEntry[] {
  const layout = useWindowLayout();
  const { order = [], hiddenIds = [], names = {}, links = [] } = layout ?? {};
  const flags = useFeatureFlags();
  const resolveView = useSystemViews();
  const rankOf = ({ view, profileId = view.type }: SidebarEntry): number =>
    order.includes(profileId) ? order.indexOf(profileId) : order.length;
  const contributed = contributionRegistry.list('sidebarEntries');
  const isHidden = ({ view, profileId = view.type }: SidebarEntry): boolean =>
    hiddenIds.includes(profileId);
  const hiddenViews = contributed
    .filter(isHidden)
    .flatMap(({ view, relatedViews = [] }) => [view.type, ...relatedViews]);
  const own = contributed
    .filter(({ flag }) => !flag || readFeatureFlag(flags, flag))
    // A flag would change before the order does, and the new entries would move.
    .filter(({ appModeId }) => !appModeId || appModeId === layout?.appModeId)
    .filter((entry) => !isHidden(entry) && !(entry.isPart && hiddenViews.includes(entry.view.type)))
    .toSorted((a, b) => rankOf(a) - rankOf(b))
    .map((entry) => ({
      ...entry,
      view: resolveView(entry.view),
      isSecondary: entry.isSecondary && !order.includes(entry.profileId ?? entry.view.type),
      label: names[entry.profileId ?? entry.view.type] ?? t(entry.title),
    }));
  const apps = links.flatMap(({ name, embeddedAppId: route }): ShownEntry[] =>
    route ? [{ view: { type: 'embedded-app', route }, label: name, icon: AppWindow }] : [],
  );
  return [...own, ...apps];
}

/** Returns the parts of the sidebar that the profile hides. */
export function useHiddenSidebarIds(): readonly string[] {
  return useWindowLayout()?.hiddenIds ?? [];
}
