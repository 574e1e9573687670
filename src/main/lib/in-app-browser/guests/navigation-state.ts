import type { Guest } from '#platform/shell/guests/api.ts';
import type { InAppBrowserTab } from '../tabs/tab-record.ts';
import { type ManagedPageState, projectManagedLocation } from './managed-page.ts';

/** Returns the title of a page that has none. */
export function fallbackTitle(url: string): string {
  return URL.canParse(url) ? new URL(url).host || url : url;
}

/** Remembers the page that is shown now, to which the tab returns if the user stays on it. */
export function synchronizeNavigationState(tab: InAppBrowserTab): void {
  tab.navigationSnapshot = { url: tab.committedUrl, title: tab.title };
}

/** Returns an empty text for a page whose content may come from the page that opened it, and not from its address. */
function toShownAddress(address: string): string {
  return /^(?:about|blob):/.test(address) ? '' : address;
}

/** Records that the guest now shows this address. */
export function commitLocation(
  tab: InAppBrowserTab,
  managed: ManagedPageState | undefined,
  address: string,
): void {
  const shown = toShownAddress(address);
  if (!managed) {
    tab.url = shown;
    tab.committedUrl = shown;
    return;
  }
  if (!shown) return;
  const { url = '', displayOrigin } = projectManagedLocation(managed, shown);
  tab.url = url;
  tab.committedUrl = url;
  tab.displayOrigin = displayOrigin;
  managed.committedDisplayOrigin = displayOrigin;
}

export function beginLoading(tab: InAppBrowserTab): void {
  if (tab.loadState !== 'loading') tab.wasLoaded = tab.loadState === 'loaded';
  tab.loadState = 'loading';
  tab.errorCode = null;
  tab.errorDescription = null;
}

/** Ends a load that left the page as it was. */
export function settleUnchangedPage(tab: InAppBrowserTab): void {
  tab.pendingUrl = null;
  tab.loadState = tab.url || tab.displayOrigin || tab.wasLoaded ? 'loaded' : 'idle';
}

/** Returns whether the guest still shows the page that the tab has committed. */
export function showsCommittedPage(
  tab: InAppBrowserTab,
  managed: ManagedPageState | undefined,
  guest: Pick<Guest, 'address'>,
): boolean {
  const shown = toShownAddress(guest.address);
  if (!managed || !shown) return shown === tab.url;
  const { url = '', displayOrigin } = projectManagedLocation(managed, shown);
  return displayOrigin === managed.committedDisplayOrigin && url === tab.committedUrl;
}

/** Cancels a reload and shows the location before it again. */
export function cancelManagedReload(
  tab: InAppBrowserTab,
  managed: ManagedPageState | undefined,
): void {
  if (!managed?.reload) return;
  const { url = '', displayOrigin } = managed.reload.previous;
  tab.url = url;
  tab.displayOrigin = displayOrigin;
  managed.reload = undefined;
}
