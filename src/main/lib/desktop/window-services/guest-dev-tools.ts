import type { Guest, GuestKey, Guests } from '#platform/shell/guests/api.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

interface Deps {
  guests: Pick<Guests, 'onOpened'>;
  /** Whether the developer tools of our own pages are open. */
  isHostInspected: () => boolean;
  platform: NodeJS.Platform;
  log: CategoryLogger;
}

/**
 * Makes the shortcut for developer tools open and close those of the site that has the focus, while the ones of our own
 * pages are open. Otherwise the site gets the key.
 */
export function installWebviewDevToolsShortcuts(deps: Deps): Dispose {
  const { guests, isHostInspected, platform, log } = deps;
  const toggle = async (guest: Guest): Promise<void> => {
    try {
      if (guest.isInspected) guest.closeDevTools();
      else await guest.openDevTools();
    } catch (error) {
      log.warn('Failed to open the developer tools of a site', { error: errorMessage(error) });
    }
  };
  return guests.onOpened((guest) =>
    guest.onKey((key) => {
      if (!isDevToolsShortcut(key, platform) || !isHostInspected()) return false;
      if (key.kind === 'down' && !key.isRepeat) void toggle(guest);
      return true;
    }),
  );
}

function isDevToolsShortcut(key: GuestKey, platform: NodeJS.Platform): boolean {
  const { code, altKey, ctrlKey, metaKey, shiftKey } = key;
  if (code === 'F12') return !altKey && !ctrlKey && !metaKey && !shiftKey;
  if (code !== 'KeyI') return false;
  return platform === 'darwin' ? metaKey && altKey : ctrlKey && shiftKey;
}
