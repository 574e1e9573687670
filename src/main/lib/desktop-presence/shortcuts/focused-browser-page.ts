import type { TabStore } from '#main/lib/in-app-browser/tabs/tab-store.ts';
import { sessionRefOf } from '#main/lib/in-app-browser/tabs/tab-record.ts';
import type { InAppBrowserSessionRef } from '#shared/in-app-browser/session-ref.ts';

interface Deps {
  tabs: Pick<TabStore, 'all' | 'peekSession'>;
  getIdentityGeneration: () => number;
}

/** Returns the browser tab that shows the guest in the window, if the user sees it now. */
export function resolveFocusedInAppBrowserPage(
  window: { id: number },
  guest: { id: number; isClosed: boolean },
  { tabs, getIdentityGeneration }: Deps,
): { session: InAppBrowserSessionRef; moduleId: string } | undefined {
  const tab = tabs.all().find(({ webContentsId }) => webContentsId === guest.id);
  if (!tab || guest.isClosed || tab.windowId !== window.id || !tab.presented) return undefined;
  if (tab.identityGeneration !== getIdentityGeneration()) return undefined;
  if ((tab.guestState ?? 'live') !== 'live') return undefined;
  if (tabs.peekSession(tab)?.activeTabId !== tab.tabId) return undefined;
  return { session: sessionRefOf(tab), moduleId: tab.tabId };
}
