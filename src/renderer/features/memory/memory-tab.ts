import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { useMainView } from '#renderer/platform/workbench/navigation.ts';

const tabs = ['remembered', 'instructions', 'skills', 'activity'] as const;
type MemoryTab = (typeof tabs)[number];

export function useMemoryTab(): MemoryTab {
  const view = useMainView(mainNavigation);
  const wanted = view.type === 'settings' ? view.tab : undefined;
  return tabs.find((tab) => tab === wanted) ?? 'remembered';
}

export function openMemory(tab: MemoryTab): void {
  // The tabs of an open page are not pages of their own, so "Back" leaves it at once.
  const { type } = mainNavigation.getCurrent();
  const view = { type: 'settings', page: 'memory', tab } as const;
  mainNavigation.navigate(view, { replace: type === 'settings' });
}
