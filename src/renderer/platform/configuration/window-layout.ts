import { useQuery } from '@tanstack/react-query';
import { useRpc } from '../identity/page-context.ts';

const none: readonly string[] = [];

/** Returns how the active mode and the user's organisation arrange the window, once that is known. */
export function useWindowLayout() {
  return useQuery(useRpc().industryEditions.getWindowLayout.queryOptions()).data;
}

type HiddenEntries = NonNullable<ReturnType<typeof useWindowLayout>>['hiddenEntries'];

export function useHiddenEntries(screen: keyof HiddenEntries): readonly string[] {
  return useWindowLayout()?.hiddenEntries[screen] ?? none;
}
