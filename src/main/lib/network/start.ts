import type { AsyncDispose } from '#shared/async/disposable.ts';
import { getHttpdnsAccountPolicyKeeper } from './httpdns/account-policy.ts';
import { getNetworkRuntime } from './network-runtime.ts';

/** Applies the signed-in account's HTTP-DNS policy to the network runtime until disposed. */
export function startHttpdnsAccountPolicy(): AsyncDispose {
  return getHttpdnsAccountPolicyKeeper().applyHTTPDNSAccountPolicy(getNetworkRuntime());
}
