import { getNetworkRuntime, type NetworkRuntime } from '#main/lib/network/network-runtime.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';

interface AuthFetchNeeds {
  runtime: () => Pick<NetworkRuntime, 'getFetch' | 'getDnsFallbackDispatcher'>;
  isCustomerProfile: () => boolean;
  /** Whether the profile wants it for whatever origin it signs in at. */
  hasFallbackForEveryOrigin: () => boolean;
}

/** Finds the sign-in service also where the system's resolver does not. Requests that choose their own way keep it. */
export function createAuthFetch(needs: AuthFetchNeeds): NetworkFetch {
  return async (input, init = {}) => {
    const runtime = needs.runtime();
    const hasOwnWay =
      init.dispatcher !== undefined ||
      init.dovriRequestTimeoutMs !== undefined ||
      init.dovriBodyIdleTimeoutMs !== undefined;
    const url = new URL(input instanceof Request ? input.url : input);
    const allowOutsideManagedDomains = needs.hasFallbackForEveryOrigin();
    const isOurs = !needs.isCustomerProfile() && url.origin === serviceOrigins.account;
    const dispatcher =
      hasOwnWay || !(isOurs || allowOutsideManagedDomains)
        ? undefined
        : runtime.getDnsFallbackDispatcher(url, { allowOutsideManagedDomains });
    return runtime.getFetch()(input, dispatcher ? { ...init, dispatcher } : init);
  };
}

/** What everything about signing in is asked with. */
export const executeAuthFetch = createAuthFetch({
  runtime: getNetworkRuntime,
  isCustomerProfile: () => AppProfile.isCustomerProfile,
  hasFallbackForEveryOrigin: () => AppProfile.policy.flag('auth.dnsFallbackForConfiguredOrigin'),
});
