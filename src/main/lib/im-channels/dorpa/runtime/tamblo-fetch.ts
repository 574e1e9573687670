import type { CategoryLogger } from '#shared/logger.ts';
import type { TambloEndpoints } from '../../tamblo/api/endpoints.ts';
import { fetchTambloWithIpv4Fallback } from '../../tamblo/api/ipv4-fallback.ts';
import { honourRateLimit } from '../../tamblo/api/rate-limit.ts';
import { createTambloApiRequest, type TambloRequest } from '../../tamblo/api/requests.ts';

/** Returns the function that sends the channel's requests to the Tamblo platform. */
export function createDorpaTambloFetch({
  endpoints,
  log,
  signal,
}: {
  endpoints?: TambloEndpoints;
  log: CategoryLogger;
  signal: AbortSignal;
}): TambloRequest {
  return createTambloApiRequest(
    endpoints,
    honourRateLimit((address, init) => fetchTambloWithIpv4Fallback(address, init, log), {
      log,
      signal,
    }),
  );
}
