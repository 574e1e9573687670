import type { HttpdnsAnswer } from './httpdns-client.ts';
import type { DNSCacheStore } from './dns-cache-store.ts';
import type { AddressSource } from './ip-health.ts';
import type { HttpdnsOutcome, ResolutionContext } from './resolution-context.ts';

/** One route by which a request can be sent. */
export interface Route {
  /** The route's label in attempt records. */
  source: string;
  /** The address to connect to instead of resolving the host. */
  address?: string;
  ipIndex?: number;
  ipTotal?: number;
  /** The time to wait for a response while other routes remain. */
  responseTimeoutMs?: number;
  /** Called when this route produced a response. */
  onAnswer?: () => void;
}

interface HttpdnsRouteOptions {
  resolve: (host: string) => Promise<HttpdnsAnswer | undefined>;
  cache: DNSCacheStore;
  report: (outcome: HttpdnsOutcome) => void;
  onCacheError: (error: unknown) => void;
}

const maxAddresses = 3;
const responseTimeoutMs = 15_000;

/* These generators yield one route at a time. Asking for the next route marks the previous one as failed. */

/** Yields the addresses from HTTP-DNS or else from the disk cache, then the routes that need no HTTP-DNS. */
export async function* httpdnsRoutes(
  context: ResolutionContext,
  host: string,
  { resolve, cache, report, onCacheError }: HttpdnsRouteOptions,
): AsyncGenerator<Route> {
  const accountId = context.account?.accountId ?? '';
  const answer = await resolve(host);
  if (answer && answer.addresses.length > 0) {
    const { addresses, ttlSeconds } = answer;
    context.health.registerIPs(host, addresses, 'httpdns');
    const remember = (): void => {
      cache.store(accountId, host, addresses, ttlSeconds).catch(onCacheError);
    };
    yield* addressRoutes(context, host, 'httpdns', report, remember);
    yield* originalThenFallback(context, host, 'original_then_fallback');
    return;
  }
  report({ domain: host, source: 'none', success: false });
  const cached = await cache.lookup(accountId, host);
  if (cached.length === 0) {
    yield* originalThenFallback(context, host, 'disk_cache_miss');
    return;
  }
  context.health.registerIPs(host, cached, 'disk-cache');
  yield* addressRoutes(context, host, 'disk-cache', report);
  yield* originalThenFallback(context, host, 'disk_cache_then_original_fallback');
}

/** Yields the system's resolution of the host, then its configured fallback addresses. */
export function* originalThenFallback(
  context: ResolutionContext,
  host: string,
  source: string,
): Generator<Route> {
  const hasFallback = context.health.selectIPs(host, 'fallback-ip', 1).length > 0;
  yield { source, responseTimeoutMs: hasFallback ? responseTimeoutMs : undefined };
  yield* addressRoutes(context, host, 'fallback-ip');
}

function* addressRoutes(
  { health }: ResolutionContext,
  host: string,
  source: AddressSource,
  report?: (outcome: HttpdnsOutcome) => void,
  onAnswer?: () => void,
): Generator<Route> {
  const addresses = health.selectIPs(host, source, maxAddresses);
  for (const [ipIndex, address] of addresses.entries()) {
    const outcome = { domain: host, source, ip: address };
    yield {
      source,
      address,
      ipIndex,
      ipTotal: addresses.length,
      onAnswer() {
        report?.({ ...outcome, success: true });
        onAnswer?.();
      },
    };
    health.markFailed(host, address);
    report?.({ ...outcome, success: false });
  }
}
