import { createAccountGuest } from '#main/auth/accounts.ts';
import { MAIN_PARTITION } from '#main/auth/web-sessions/partition-cleaner.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Page } from '#platform/shell/api.ts';
import type { Guest } from '#platform/shell/guests/api.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { isHttpUrl } from '#shared/profile/urls.ts';

const log = createCategoryLogger('Usage');
const hideScrollBars = `addEventListener('DOMContentLoaded', () => {
  document.documentElement.style.scrollbarWidth = 'none';
});`;

/** Returns how the profile wants usage to be shown. */
export function readUsageScreen() {
  return {
    form: AppProfile.creditUsage.resolve(),
    tokenPlanUrl: AppProfile.bizSource('usage', 'tokenPlanUrl'),
    tokenPlanPurchaseUrl: AppProfile.bizSource('usage', 'tokenPlanPurchaseUrl'),
  };
}

/**
 * Embeds the profile's usage page until `signal` aborts, and yields whenever it has loaded. `signIn` prepares the guest for
 * the product's own sites.
 */
export async function* embedCreditUsagePage(
  { host, slot, signIn }: { host: Page; slot: string; signIn: (guest: Guest) => Promise<void> },
  signal: AbortSignal,
) {
  const form = AppProfile.creditUsage.resolve();
  if (form.mode !== 'embedded') return;
  const options = { host, slot, partition: MAIN_PARTITION, url: 'about:blank' };
  const guest = await createAccountGuest(options);
  try {
    await signIn(guest);
    const loads = eventStream(guest.onLoaded, signal);
    if (form.allowExternalLinks) {
      guest.onNewWindow(({ url, hasUserGesture }) => {
        if (!hasUserGesture || !isHttpUrl(url)) return;
        getShell()
          .app.openExternal(url)
          .catch((error: unknown) => log.warn('Failed to open a link of the usage page', error));
      });
    }
    await guest.addScript(hideScrollBars);
    await guest.load(form.url);
    for await (const _load of loads) yield 'loaded' as const;
  } finally {
    await guest.close();
  }
}
