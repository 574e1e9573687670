import { useQuery } from '@tanstack/react-query';
import { readFeatureFlag } from '#shared/feature-flags.ts';
import { useFeatureFlags } from '../configuration/feature-flags.ts';
import { useRpc } from '../identity/page-context.ts';
import { contributionRegistry, type SettingsPage } from './contributions.ts';
import type { MainView } from './navigation.ts';

const none: readonly string[] = [];

/** Returns how the active mode and the user's organisation arrange the window, once that is known. */
export function useWindowLayout() {
  return useQuery(useRpc().industryEditions.getWindowLayout.queryOptions()).data;
}

/** Returns false until it is known, or known to be missing, how the window is arranged. */
export function useIsLayoutSettled(): boolean {
  return !useQuery(useRpc().industryEditions.getWindowLayout.queryOptions()).isPending;
}

/** Returns a function that resolves a view to the organisation's page that replaces it, or else to itself. */
export function useSystemViews(): (view: MainView) => MainView {
  const apps: Partial<Record<string, string>> = useWindowLayout()?.systemViewApps ?? {};
  return (view) => {
    const route = apps[view.type];
    return route ? { type: 'embedded-app', route, replacedView: view.type } : view;
  };
}

type HiddenEntries = NonNullable<ReturnType<typeof useWindowLayout>>['hiddenEntries'];

export function useHiddenEntries(screen: keyof HiddenEntries): readonly string[] {
  return useWindowLayout()?.hiddenEntries[screen] ?? none;
}

/** Returns the settings pages that are not hidden. */
export function useSettingsPages(): SettingsPage[] {
  const hiddenIds = useHiddenEntries('settings');
  const flags = useFeatureFlags();
  return contributionRegistry.settingsPages.filter(
    ({ id, flag }) => !hiddenIds.includes(id) && (!flag || readFeatureFlag(flags, flag)),
  );
}

export function useHasSettingsPage(pageId: string): boolean {
  return useSettingsPages().some(({ id }) => id === pageId);
}
