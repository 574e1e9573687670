import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { defaultTambloEndpoints, type TambloEndpoints } from './endpoints.ts';

/** Sends a request. It has the shape of the standard `fetch`. */
export type TambloRequest = (
  address: string | URL | Request,
  options?: RequestInit,
) => Promise<Response>;

/** Sends a request as it is: through the user's proxy, and without a second attempt. */
export const fetchTambloNormally: TambloRequest = (address, options) =>
  getNetworkRuntime().getFetch()(address, options);

/**
 * Returns a request function that takes addresses of the default edition and sends them to the given one. Other
 * addresses stay as they are.
 */
export function createTambloApiRequest(
  endpoints?: Partial<TambloEndpoints>,
  send: TambloRequest = fetchTambloNormally,
): TambloRequest {
  if (!endpoints) return send;
  const { apiBaseUrl, oapiBaseUrl } = endpoints;
  const origins = new Map([
    [defaultTambloEndpoints.apiBaseUrl, apiBaseUrl],
    [defaultTambloEndpoints.oapiBaseUrl, oapiBaseUrl],
  ]);
  return (address, options) => {
    const url = new URL(address instanceof Request ? address.url : address);
    const origin = origins.get(url.origin);
    if (!origin || origin === url.origin) return send(address, options);
    const moved = `${origin}${url.pathname}${url.search}${url.hash}`;
    return send(address instanceof Request ? new Request(moved, address) : moved, options);
  };
}
