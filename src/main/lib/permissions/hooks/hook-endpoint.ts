import { isPublicWebAddress } from '#platform/sandbox-network/public-address.ts';
import {
  type NetworkFetch,
  NETWORK_RUNTIME_NO_REPLAY,
  toPublicFetch,
} from '#main/lib/network/request-options.ts';
import { isLoopbackHost } from '#shared/loopback-host.ts';

/**
 * Posts to a hook endpoint on the loopback interface or the public internet, never on the local network.
 * Redirects are not followed.
 */
export async function postToHook(
  fetch: NetworkFetch,
  url: string,
  request: { headers: Headers; body: string; signal: AbortSignal },
): Promise<Response> {
  const options = { ...request, method: 'POST', [NETWORK_RUNTIME_NO_REPLAY]: true };
  return validateEndpoint(url)
    ? fetch(url, { ...options, dovriLoopbackDirect: true })
    : toPublicFetch(fetch)(url, options);
}

/**
 * Returns whether the endpoint is on the loopback interface. Throws for an invalid URL or a private address;
 * host names are checked when they are resolved.
 */
export function validateEndpoint(text: string): boolean {
  const url = URL.parse(text);
  const isLoopback =
    url !== null &&
    /^https?:$/.test(url.protocol) &&
    !url.username &&
    !url.password &&
    isLoopbackHost(url.hostname);
  if (!isLoopback && !isPublicWebAddress(text)) {
    throw new Error('Invalid Hook URL, or one on the local network');
  }
  return isLoopback;
}
