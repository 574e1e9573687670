import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getEnterpriseServices } from '../enterprise.ts';
import { getDeliveryScheduler } from '../delivery/delivery-runtime.ts';
import {
  broadcastMarketCapabilitySettingsChanged,
  createMarketSettingsRefresher,
} from './settings-refresher.ts';

/** Reads the market's settings again after the server has announced a change. Returns false if that fails. */
export function refreshMarketCapabilitySettings(): Promise<boolean> {
  const log = createCategoryLogger('EnterpriseMarket');
  const { marketplace, requireScope } = getEnterpriseServices();
  const refresh = createMarketSettingsRefresher({
    fetchSettings: async () =>
      runWithChatIdentityScope(requireScope(), () => marketplace.readCapabilitySettings()),
    broadcast: () => broadcastMarketCapabilitySettingsChanged({ windows: getShell().windows, log }),
    log,
  });
  // The same event announces resources that the organisation installs.
  getDeliveryScheduler().runNow();
  return refresh();
}
