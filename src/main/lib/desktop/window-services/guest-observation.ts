import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { type CrashLogger, getCrashLogger } from '#main/lib/system/lifecycle/crash-logger.ts';
import type { Guest, Guests } from '#platform/shell/guests/api.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { parseUrl } from '#shared/profile/urls.ts';
import { getShell } from '../shell.ts';
import { installWebviewDevToolsShortcuts } from './guest-dev-tools.ts';

/** Watches every site that a window shows, until disposed. */
export function startGuestObservation(): Dispose {
  const { app, guests } = getShell();
  const disposals = [
    installWebviewDevToolsShortcuts({
      guests,
      isHostInspected: () => app.isInspected,
      platform: process.platform,
      log: createCategoryLogger('Guests'),
    }),
    initGuestWebviewCrashObservability(guests, getCrashLogger()),
  ];
  return () => disposeAll(disposals);
}

/** Records the sites that crash or hang in the crash log. */
export function initGuestWebviewCrashObservability(
  guests: Pick<Guests, 'onOpened'>,
  crashLog: Pick<CrashLogger, 'error' | 'warn'>,
): Dispose {
  return guests.onOpened((guest) => {
    guest.onCrashed(() =>
      crashLog.error('[GUEST]', 'guest render process gone', describeGuest(guest)),
    );
    guest.onUnresponsive(() =>
      crashLog.warn('[GUEST]', 'guest unresponsive', describeGuest(guest)),
    );
  });
}

/** Leaves out all but the site, because the rest of an address may hold secrets. */
function describeGuest({ id: webContentsId, address }: Guest) {
  return { webContentsId, url: parseUrl(address)?.origin };
}
