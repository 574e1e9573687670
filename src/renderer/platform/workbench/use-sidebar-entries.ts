import { readFeatureFlag } from '#shared/feature-flags.ts';
import { useFeatureFlags } from '../configuration/feature-flags.ts';
import { useWindowLayout } from './window-layout.ts';
import { t } from '../locale/t.ts';
import { contributionRegistry, type SidebarEntry } from './contributions.ts';

/** Returns the entries that the profile shows, in its order. Those that it does not name come last. */
export function useSidebarEntries(): (SidebarEntry & { label: string })[] {
  const { order = [], hiddenIds = [], names = {} } = useWindowLayout() ?? {};
  const flags = useFeatureFlags();
  const rankOf = ({ view, profileId = view.type }: SidebarEntry): number =>
    order.includes(profileId) ? order.indexOf(profileId) : order.length;
  return contributionRegistry
    .list('sidebarEntries')
    .filter(({ flag }) => !flag || readFeatureFlag(flags, flag))
    .filter(({ view, profileId = view.type }) => !hiddenIds.includes(profileId))
    .toSorted((a, b) => rankOf(a) - rankOf(b))
    .map((entry) => ({
      ...entry,
      label: names[entry.profileId ?? entry.view.type] ?? t(entry.title),
    }));
}

/** Returns the parts of the sidebar that the profile hides. */
export function useHiddenSidebarIds(): readonly string[] {
  return useWindowLayout()?.hiddenIds ?? [];
}
