import { withDeadline } from '#shared/async/deadline.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { NETWORK_EVENTS } from '#shared/tracking-events/network.ts';
import { runInConnectionObservation } from '../observation/connection-observer.ts';
import type { PhaseAttributes } from '../request-options.ts';
import { type AppliedHttpdnsPolicy, defaultHttpdnsPolicy } from './account-policy.ts';
import { httpdnsRoutes, originalThenFallback, type Route } from './address-routes.ts';
import type { DNSCacheStore } from './dns-cache-store.ts';
import type { DNSResolverImpl } from './dns-resolver.ts';
import type { HttpdnsAccount, HttpdnsAnswer } from './httpdns-client.ts';
import { IpHealthManager } from './ip-health.ts';
import { ResolutionContext } from './resolution-context.ts';

interface HttpdnsRoutingOptions {
  resolver: Pick<DNSResolverImpl, 'configure' | 'isConfigured' | 'preResolve' | 'resolve'>;
  cache: DNSCacheStore;
  /** Returns whether the server at `address` responds for `host`. */
  probe: (host: string, address: string) => Promise<boolean>;
  report: (type: string, fields: Record<string, unknown>) => void;
  log: CategoryLogger;
}

interface ConnectionSubject {
  domain?: string;
  operation: 'business' | 'auth_connection';
  /** Returns the id of the HTTP-DNS query that supplied the address, if one did. */
  getQueryId?: () => string | undefined;
}

/** Maps a domain name to the IPv4 addresses that serve it. */
export type FallbackIPs = Readonly<Record<string, readonly string[]>>;

const resolveTimeoutMs = 2500;

/** Finds routes to a host other than the system's resolution. */
export class HttpdnsRouting {
  readonly #options: HttpdnsRoutingOptions;
  #context: ResolutionContext;
  #fallbackIPs: FallbackIPs = {};
  #lastPolicyKey = '';

  constructor(options: HttpdnsRoutingOptions) {
    this.#options = options;
    this.#context = this.#createContext(undefined, defaultHttpdnsPolicy);
  }

  /** Returns the current context. Callers hold it with `use` while they need it. */
  get context(): ResolutionContext {
    return this.#context;
  }

  get hasAccount(): boolean {
    return this.#context.account !== undefined;
  }

  get fallbackDomains(): string[] {
    return Object.keys(this.#fallbackIPs);
  }

  setAccount(account: HttpdnsAccount | undefined, policy: AppliedHttpdnsPolicy): void {
    this.#context.retire();
    this.#context = this.#createContext(account, policy);
    if (account) void this.#options.resolver.configure(account);
  }

  setFallbackIPs(map: FallbackIPs): void {
    const domains = Object.keys(map);
    for (const domain of Object.keys({ ...this.#fallbackIPs, ...map })) {
      this.#context.health.registerIPs(domain, map[domain] ?? [], 'fallback-ip');
    }
    this.#fallbackIPs = map;
    const { resolver, log } = this.#options;
    if (domains.length > 0 && resolver.isConfigured()) resolver.preResolve(domains);
    log.info(`[network-runtime] Fallback IPs configured: domains=${domains.length}`);
  }

  /** Probes failed addresses only while requests could use them. */
  setProbing(isOn: boolean): void {
    if (isOn && Object.keys(this.#fallbackIPs).length > 0) this.#context.health.startProbes();
    else this.#context.health.stopProbes();
  }

  findRoutes(
    context: ResolutionContext,
    host: string,
    { usesHttpdns }: { usesHttpdns: boolean },
  ): Iterable<Route> | AsyncIterable<Route> {
    if (!usesHttpdns) return originalThenFallback(context, host, 'original_then_fallback');
    return httpdnsRoutes(context, host, {
      resolve: (name) => this.resolve(name, resolveTimeoutMs),
      cache: this.#options.cache,
      report: (outcome) => {
        if (!context.recordOutcome(outcome)) return;
        this.#options.report(NETWORK_EVENTS.HTTPDNS_RESOLVED, { ...context.metadata, ...outcome });
      },
      onCacheError: (error) => this.#options.log.warn('Failed to write the DNS cache', error),
    });
  }

  /** Runs `work` and reports the connections that it opens. Only a managed `domain` is named in the events. */
  observe<Result>(
    context: ResolutionContext,
    { domain, operation, getQueryId }: ConnectionSubject,
    work: () => Result,
  ): Result {
    const emit = (connection: Readonly<Record<string, unknown>>): void =>
      this.#options.report(NETWORK_EVENTS.HTTPDNS_CONNECTION_FINISHED, {
        ...context.metadata,
        ...connection,
        operation,
        query_id: getQueryId?.(),
        network_mode: 'httpdns',
        domain,
        domain_scope: domain ? 'managed' : 'unmanaged',
      });
    return runInConnectionObservation(
      { source: 'system-dns', emit, onAttempt: () => context.use() },
      work,
    );
  }

  /** Empties the memory layer of the disk cache. */
  resetCacheMemory(): void {
    this.#options.cache.resetMemory();
  }

  countCacheEntries(): Promise<number> {
    return this.#options.cache.countEntries();
  }

  hasFallback(host: string): boolean {
    return (this.#fallbackIPs[host]?.length ?? 0) > 0;
  }

  /** Resolves a host. Returns undefined when the service does not respond in time. */
  async resolve(host: string, timeoutMs: number): Promise<HttpdnsAnswer | undefined> {
    if (!this.hasAccount) return undefined;
    const what = 'HTTPDNS resolve';
    return withDeadline(timeoutMs, () => this.#options.resolver.resolve(host), { what }).catch(
      () => undefined,
    );
  }

  /** Resolves a host, unless that is not enabled, and returns what a diagnosis shows of it. */
  async diagnose(host: string, timeoutMs: number, { enabled }: { enabled: boolean }) {
    const startedAt = performance.now();
    const answer = enabled ? await this.resolve(host, timeoutMs) : undefined;
    return {
      configured: this.hasAccount,
      enabled,
      addresses: answer?.addresses ?? [],
      source: answer ? 'httpdns' : 'none',
      resolveMs: Math.round(performance.now() - startedAt),
      cacheEntries: await this.countCacheEntries(),
    };
  }

  /** Reports the policy unless it is the one that was reported last. */
  reportHttpdnsPolicy(policy: AppliedHttpdnsPolicy): void {
    this.#context.policy = policy;
    const { requestedProfile, effectiveProfile, source, revision } = policy;
    const { decisionReason, remoteStatus, errorCode, receivedAtMs } = policy;
    const key = JSON.stringify([
      requestedProfile,
      effectiveProfile,
      source,
      revision,
      decisionReason,
      remoteStatus,
      errorCode,
    ]);
    if (key === this.#lastPolicyKey) return;
    const isFirst = this.#lastPolicyKey === '';
    this.#lastPolicyKey = key;
    this.#options.report(NETWORK_EVENTS.HTTPDNS_POLICY_CHANGED, {
      ...this.#context.metadata,
      decision_reason: decisionReason,
      remote_status: remoteStatus,
      initial_snapshot: isFirst,
      success: !errorCode && effectiveProfile !== undefined,
      error_code: errorCode,
      apply_ms: receivedAtMs === undefined ? undefined : Math.max(0, Date.now() - receivedAtMs),
    });
  }

  reset(): void {
    this.#context.retire();
    this.#fallbackIPs = {};
    this.resetCacheMemory();
    this.#context = this.#createContext(undefined, defaultHttpdnsPolicy);
  }

  #createContext(
    account: HttpdnsAccount | undefined,
    policy: AppliedHttpdnsPolicy,
  ): ResolutionContext {
    const health = new IpHealthManager({ probe: this.#options.probe });
    for (const [domain, addresses] of Object.entries(this.#fallbackIPs)) {
      health.registerIPs(domain, addresses, 'fallback-ip');
    }
    return new ResolutionContext({ account, policy, health });
  }
}

interface HttpdnsUse {
  isManaged: boolean;
  mode: string;
  isEnabled: boolean;
}

/** Returns the attributes that tell a request's observers whether HTTP-DNS was used. */
export function describeHttpdnsUse(use: HttpdnsUse): PhaseAttributes {
  const reason = whyWithoutHttpdns(use);
  return {
    'devizovev.network.httpdns.attempted': !reason,
    'devizovev.network.httpdns.eligible': use.isManaged,
    'devizovev.network.httpdns.not_attempted_reason': reason,
  };
}

function whyWithoutHttpdns({ isManaged, mode, isEnabled }: HttpdnsUse): string | undefined {
  if (mode === 'httpdns' && isManaged) return undefined;
  if (mode === 'proxy') return 'proxy';
  return isEnabled ? 'credentials_unavailable' : 'disabled';
}
