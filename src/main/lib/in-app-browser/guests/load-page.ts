import type { Guest, GuestLoadOptions } from '#platform/shell/guests/api.ts';
import { errorCode } from '#shared/errors.ts';
import type { TabPublisher } from '../tabs/tab-publisher.ts';
import { type InAppBrowserTab, isGuestOf } from '../tabs/tab-record.ts';

/**
 * Starts loading the address. A page that answers with an error reports it through the guest's events; this records
 * only that the load could not start.
 */
export function loadPage(
  tab: InAppBrowserTab,
  guest: Guest,
  url: string,
  options: GuestLoadOptions,
  publisher: Pick<TabPublisher, 'publish'>,
): void {
  const { navigationSeq } = tab;
  guest.load(url, options).catch((error: unknown) => {
    const code = errorCode(error) ?? 'ERR_FAILED';
    const isCurrent = isGuestOf(tab, guest) && tab.navigationSeq === navigationSeq;
    if (!isCurrent || code === 'ERR_ABORTED' || tab.loadState === 'failed') return;
    Object.assign(tab, { url, pendingUrl: null, loadState: 'failed', errorDescription: code });
    publisher.publish(tab);
  });
}
