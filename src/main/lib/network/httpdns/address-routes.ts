import type { HttpdnsAnswer } from './httpdns-client.ts';
import type { DNSCacheStore } from './dns-cache-store.ts';
import type { AddressSource } from './ip-health.ts';
import type { HttpdnsOutcome, ResolutionContext } from './resolution-context.ts';

/** One way in which a request can go out. */
export interface Route {
  /** As the records name it. */
  source: string;
  /** Connects there instead of asking the system for the host. */
  address?: string;
  ipIndex?: number;
  ipTotal?: number;
  /** How long to wait for an answer while there are other routes. */
  patienceMs?: number;
  /** Told when an answer came this way. */
  onAnswer?: () => void;
}

interface HttpdnsRouteOptions {
  resolve: (host: string) => Promise<HttpdnsAnswer | undefined>;
  cache: DNSCacheStore;
  report: (outcome: HttpdnsOutcome) => void;
  onCacheError: (error: unknown) => void;
}

const maxAddresses = 3;
const patienceMs = 15_000;

/*
 * These give one route after another. Whoever asks for the next one says that the last one has failed.
 */

/** To the addresses that HTTP-DNS or, without it, the last answer names; then as without HTTP-DNS. */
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

/** To what the system resolves, and then to the addresses that are known to serve the host. */
export function* originalThenFallback(
  context: ResolutionContext,
  host: string,
  source: string,
): Generator<Route> {
  const hasFallback = context.health.selectIPs(host, 'fallback-ip', 1).length > 0;
  yield { source, patienceMs: hasFallback ? patienceMs : undefined };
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
