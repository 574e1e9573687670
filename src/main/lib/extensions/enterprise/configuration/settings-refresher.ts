import type { Windows } from '#platform/shell/api.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

export const MARKET_CAPABILITY_SETTINGS_CHANGED_CHANNEL = 'market-capability-settings:changed';

interface BroadcastDeps {
  windows: Pick<Windows, 'all'>;
  log: CategoryLogger;
}

/** Tells every window to read the market's settings again. Never throws. */
export function broadcastMarketCapabilitySettingsChanged({ windows, log }: BroadcastDeps): void {
  try {
    let deliveredWindowCount = 0;
    for (const window of windows.all()) {
      if (window.isClosed) continue;
      try {
        window.page.send(MARKET_CAPABILITY_SETTINGS_CHANGED_CHANNEL);
        deliveredWindowCount += 1;
      } catch (error) {
        const message = 'Market capability settings broadcast to window failed (non-fatal)';
        log.warn(message, { error: errorMessage(error) });
      }
    }
    log.info('Market capability settings broadcast completed', { deliveredWindowCount });
  } catch (error) {
    const message = 'Market capability settings broadcast failed (non-fatal)';
    log.warn(message, { error: errorMessage(error) });
  }
}

/** Returns a function that reads the settings and then tells the windows. It returns false if the read fails. */
export function createMarketSettingsRefresher(deps: {
  fetchSettings: () => Promise<unknown>;
  broadcast: () => void;
  log: CategoryLogger;
}): () => Promise<boolean> {
  const { fetchSettings, broadcast, log } = deps;
  return async () => {
    try {
      await fetchSettings();
    } catch (error) {
      log.warn('Market capability settings refresh failed', { error: errorMessage(error) });
      return false;
    }
    broadcast();
    return true;
  };
}
