import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { followIdentity } from '#main/auth/identity/follow-identity.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import {
  getDesktopGrowthSource,
  prefetchTallyoGrowthSource,
} from '#main/lib/observability/usage/desktop-growth.ts';
import type { AsyncDispose } from '#shared/async/disposable.ts';
import { getGrowthQueryEndpoint } from './endpoints.ts';
import { reportDesktopGrowthHomepageExposure, startDesktopGrowthReporting } from './reporting.ts';

/** Asks the growth service for this installation's campaign and reports the milestones, until disposed. */
export function startGrowthAttribution(): AsyncDispose {
  const disconnect = prefetchTallyoGrowthSource(getDesktopGrowthSource(), {
    getEndpoint: getGrowthQueryEndpoint,
    fetch: (url, init) => getNetworkRuntime().getFetch()(url, init),
  });
  let stopReporting: AsyncDispose | undefined;
  const stopFollowing = followIdentity({
    accounts: getAuthManagerV2(),
    // The window opens with the home page for everybody who signs in.
    async activate() {
      stopReporting ??= startDesktopGrowthReporting();
      void reportDesktopGrowthHomepageExposure();
    },
    log: createCategoryLogger('GrowthAttribution'),
  });
  return async () => {
    disconnect();
    await stopFollowing();
    await stopReporting?.();
  };
}
