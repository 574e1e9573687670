import { useQuery } from '@tanstack/react-query';
import { useFeatureFlags } from '../configuration/feature-flags.ts';
import { useRpc } from '../identity/page-context.ts';
import { contributionRegistry, type SidebarEntry } from './contributions.ts';

/** Returns the entries that the profile shows, in its order. Those that it does not name come last. */
export function useSidebarEntries(): SidebarEntry[] {
  const { getSidebarLayout } = useRpc().industryEditions;
  const { order = [], hiddenIds = [] } = useQuery(getSidebarLayout.queryOptions()).data ?? {};
  const flags = useFeatureFlags();
  const rankOf = ({ view, profileId = view.type }: SidebarEntry): number =>
    order.includes(profileId) ? order.indexOf(profileId) : order.length;
  return contributionRegistry
    .list('sidebarEntries')
    .filter(({ flag }) => !flag || flags[flag])
    .filter(({ view, profileId = view.type }) => !hiddenIds.includes(profileId))
    .toSorted((a, b) => rankOf(a) - rankOf(b));
}

/** Returns the parts of the sidebar that the profile hides. */
export function useHiddenSidebarIds(): readonly string[] {
  const { getSidebarLayout } = useRpc().industryEditions;
  return useQuery(getSidebarLayout.queryOptions()).data?.hiddenIds ?? [];
}
