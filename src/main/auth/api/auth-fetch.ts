import { getNetworkRuntime, type NetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { type NetworkFetch, requestUrl } from '#main/lib/network/request-options.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';

interface AuthFetchDeps {
  runtime: () => Pick<NetworkRuntime, 'getFetch' | 'getDnsFallbackDispatcher'>;
  isCustomerProfile: () => boolean;
  /** Returns whether the profile enables the DNS fallback for any configured sign-in origin. */
  hasFallbackForEveryOrigin: () => boolean;
}

/**
 * Creates a `fetch` that uses the DNS fallback for the sign-in service, unless the request sets its own
 * dispatcher or time-outs.
 */
export function createAuthFetch(deps: AuthFetchDeps): NetworkFetch {
  return async (input, init = {}) => {
    const runtime = deps.runtime();
    const hasOwnTransport =
      init.dispatcher !== undefined ||
      Boolean(init.dovriRequestTimeoutMs) ||
      Boolean(init.dovriBodyIdleTimeoutMs);
    const url = requestUrl(input);
    const allowOutsideManagedDomains = deps.hasFallbackForEveryOrigin();
    const isOurs = !deps.isCustomerProfile() && url.origin === serviceOrigins.account;
    const dispatcher =
      hasOwnTransport || !(isOurs || allowOutsideManagedDomains)
        ? undefined
        : runtime.getDnsFallbackDispatcher(url, { allowOutsideManagedDomains });
    return runtime.getFetch()(input, dispatcher ? { ...init, dispatcher } : init);
  };
}

/** Sends all sign-in and account requests. */
export const executeAuthFetch = createAuthFetch({
  runtime: getNetworkRuntime,
  isCustomerProfile: () => AppProfile.isCustomerProfile,
  hasFallbackForEveryOrigin: () => AppProfile.policy.flag('auth.dnsFallbackForConfiguredOrigin'),
});
