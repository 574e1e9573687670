import type { SecureContext } from 'node:tls';
import { getDeviceDataPath } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import type { AddressMap } from '#shared/address-map.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { NETWORK_EVENTS } from '#shared/tracking-events/network.ts';
import { buildNoProxySummary, getNoProxyValueFromEnvironment } from './bypass-list.ts';
import type { AppliedHttpdnsPolicy } from './httpdns/account-policy.ts';
import { DNSCacheStore } from './httpdns/dns-cache-store.ts';
import { DNSResolverImpl } from './httpdns/dns-resolver.ts';
import { type HttpdnsSdk, loadHttpdnsSdk } from './httpdns/httpdns-client.ts';
import { describeHttpdnsUse, type FallbackIPs, HttpdnsRouting } from './httpdns/httpdns-routing.ts';
import { AttemptLog, type AttemptRecord } from './observation/attempt-log.ts';
import { type NetworkEvent, NetworkEvents } from './observation/network-events.ts';
import { observedLookup } from './observation/system-dns.ts';
import type { NetworkFetch } from './request-options.ts';
import { RequestSender } from './request-sender.ts';
import { getTrustedContext } from './tls-trust.ts';
import { readAddressMap } from './transport/address-map.ts';
import { closeSoon, ConnectionFactory, type Connections } from './transport/connections.ts';
import { fallbackLookup } from './transport/lookups.ts';
import { describeProxy } from './transport/proxy-address.ts';
import { ProxyTransport } from './transport/proxy-transport.ts';

export type NetworkMode = 'uninitialized' | 'direct' | 'proxy' | 'httpdns';

interface NetworkRuntimeOptions {
  log: CategoryLogger;
  /** The global object, whose `fetch` is replaced for libraries that accept no custom one. */
  globals: { fetch: typeof globalThis.fetch };
  getTrustedContext: () => SecureContext;
  readAddressMap: () => AddressMap | undefined;
  /** Returns the list of hosts that bypass the proxy. */
  getNoProxy: () => string | undefined;
  /** Returns whether the host is one of the product's own. Only those are resolved through HTTP-DNS. */
  shouldHandleRequest: (url: URL) => boolean;
  isHttpdnsAllowed: () => boolean;
  loadHttpdnsSdk: (fetch: NetworkFetch) => Promise<HttpdnsSdk>;
  /** Returns the directory of the disk DNS cache. */
  getCacheDirectory: () => string;
  telemetrySink: (event: NetworkEvent) => void;
}

const authResolveTimeoutMs = 1000;

/**
 * Routes every HTTP request of this process. A change of proxy or account applies to requests that start
 * afterwards.
 */
export class NetworkRuntime {
  readonly #options: NetworkRuntimeOptions;
  readonly #connections: ConnectionFactory;
  readonly #transport: ProxyTransport;
  readonly #events: NetworkEvents;
  readonly #resolver: DNSResolverImpl;
  readonly #routing: HttpdnsRouting;
  readonly #attempts: AttemptLog;
  readonly #sender: RequestSender;
  readonly #listenerFailed = (error: unknown): void =>
    this.#options.log.warn('[network-runtime] Failed to notify a listener', error);
  readonly #modeChanged = new Emitter<{ from: NetworkMode; to: NetworkMode; reason: string }>(
    this.#listenerFailed,
  );
  readonly #proxyChanged = new Emitter<{ proxy: boolean; reason: string }>(this.#listenerFailed);
  readonly onModeChange = this.#modeChanged.on;
  readonly onProxyChange = this.#proxyChanged.on;
  #mode: NetworkMode = 'uninitialized';
  #endpoint = '';
  #isHttpdnsDisabled = false;
  #dnsFallback: Connections | undefined;
  #originalFetch: typeof globalThis.fetch | undefined;

  constructor(options: NetworkRuntimeOptions) {
    const { globals, log } = options;
    this.#options = options;
    this.#connections = new ConnectionFactory(options);
    const connections = this.#connections;
    this.#transport = new ProxyTransport({ connections, fetch: globals.fetch });
    this.#events = new NetworkEvents({ sink: options.telemetrySink, log });
    this.#attempts = new AttemptLog({ log });
    this.#sender = new RequestSender({ transport: this.#transport, attempts: this.#attempts });
    this.#resolver = new DNSResolverImpl({
      loadSdk: () => options.loadHttpdnsSdk(this.#transport.proxiedFetch),
      onDiagnostic: (found) => this.#events.report(NETWORK_EVENTS.HTTPDNS_DIAGNOSTIC, { ...found }),
      log,
    });
    this.#routing = new HttpdnsRouting({
      resolver: this.#resolver,
      cache: new DNSCacheStore({ cacheDir: options.getCacheDirectory }),
      probe: (host, address) => this.#transport.probeAddress(host, address),
      report: this.#events.report,
      log,
    });
  }

  get mode(): NetworkMode {
    return this.#mode;
  }

  /** Initialises the runtime once the proxy is known. Earlier requests go out directly. */
  initialize(options: { endpointOverride?: string; proxy?: string } = {}): void {
    if (this.#mode !== 'uninitialized') {
      this.#log(`Already initialized (mode=${this.#mode}), skipping`);
      return;
    }
    this.#apply(options.proxy, 'initialize');
    this.#endpoint = options.endpointOverride ?? '';
    const { globals } = this.#options;
    this.#originalFetch = globals.fetch;
    globals.fetch = this.getFetch();
    this.#log(`Initialized in ${this.#mode} mode`);
  }

  /**
   * Sets or clears the proxy. An invalid URL throws and changes nothing, so that proxied traffic never falls
   * back to a direct connection.
   */
  setProxy(proxy: string | undefined): void {
    this.#apply(proxy, proxy ? 'setProxy' : 'clearProxy');
    if (!proxy) this.#log(`Proxy cleared, mode=${this.#mode}`);
  }

  configureHTTPDNS(accountId: string, secretKey: string, policy: AppliedHttpdnsPolicy): void {
    this.#routing.setAccount({ accountId, secretKey }, policy);
    this.#routing.reportHttpdnsPolicy(policy);
    this.#settleMode('configureHTTPDNS');
  }

  clearHTTPDNSCredentials(policy: AppliedHttpdnsPolicy): void {
    if (this.#routing.hasAccount) this.#routing.setAccount(undefined, policy);
    this.#routing.reportHttpdnsPolicy(policy);
    this.#settleMode('clearHTTPDNSCredentials');
  }

  hasHTTPDNSCredentials(): boolean {
    return this.#routing.hasAccount;
  }

  disableHTTPDNS(): void {
    this.#isHttpdnsDisabled = true;
    this.#closeDnsFallback();
    this.#routing.resetCacheMemory();
    this.#settleMode('disableHTTPDNS');
    this.#log(`HTTPDNS disabled, mode=${this.#mode}`);
  }

  /** Sets the addresses to try when a domain is unreachable at the address that the system resolves. */
  configureFallbackIPs(map: FallbackIPs): void {
    this.#routing.setFallbackIPs(map);
    this.#settleMode('configureFallbackIPs');
  }

  /** Records the model endpoint that was elected for this region. */
  updateEndpoint(baseUrl: string): void {
    this.#endpoint = baseUrl;
  }

  /** Returns a replacement for the standard `fetch` that also accepts the options of `NetworkRequestInit`. */
  getFetch(): NetworkFetch {
    return this.#fetch;
  }

  /**
   * Returns a dispatcher that falls back to HTTP-DNS when the system resolver fails, or undefined where HTTP-DNS
   * does not apply.
   */
  getDnsFallbackDispatcher(
    url: URL,
    options: { allowOutsideManagedDomains?: boolean } = {},
  ): Pick<Connections, 'dispatch'> | undefined {
    const isManaged = this.#options.shouldHandleRequest(url);
    if (this.#mode !== 'httpdns' || !(isManaged || options.allowOutsideManagedDomains))
      return undefined;
    this.#dnsFallback ??= this.#connections.direct({
      lookup: fallbackLookup(observedLookup, async (hostname) => {
        const answer = await this.#routing.resolve(hostname, authResolveTimeoutMs);
        return answer?.addresses ?? [];
      }),
    });
    const pool = this.#dnsFallback;
    const subject = {
      domain: isManaged ? url.hostname : undefined,
      operation: 'auth_connection',
    } as const;
    return {
      dispatch: (request, handler) =>
        this.#routing.observe(this.#routing.context, subject, () =>
          pool.dispatch(request, handler),
        ),
    };
  }

  getNetworkDiagnosticsState(): Record<string, unknown> {
    return {
      mode: this.#mode,
      endpoint: this.#endpoint,
      proxy: this.#transport.proxy && describeProxy(this.#transport.proxy),
      noProxy: buildNoProxySummary(this.#options.getNoProxy()),
      httpdns: { ...this.#routing.context.metadata, health: this.#resolver.health },
      successRate: this.#attempts.successRate(),
    };
  }

  getRecentNetworkRuntimeEvents(count?: number): NetworkEvent[] {
    return this.#events.values(count);
  }

  getRecentAttempts(count?: number): AttemptRecord[] {
    return this.#attempts.values(count);
  }

  /** Restores the initial state. */
  reset(): void {
    const { globals } = this.#options;
    if (this.#originalFetch) globals.fetch = this.#originalFetch;
    this.#originalFetch = undefined;
    this.#closeDnsFallback();
    this.#transport.clearGlobalProxy();
    this.#routing.reset();
    this.#resolver.setSuspended(true);
    this.#endpoint = '';
    this.#isHttpdnsDisabled = false;
    this.#mode = 'uninitialized';
    this.#log('Reset to uninitialized');
  }

  readonly #fetch: NetworkFetch = async (input, init = {}) => {
    const url = new URL(input instanceof Request ? input.url : input);
    const mode = this.#mode;
    const isManaged = this.#options.shouldHandleRequest(url);
    const usesHttpdns = mode === 'httpdns' && isManaged;
    const attributes = describeHttpdnsUse({ isManaged, mode, isEnabled: this.#mayUseHttpdns() });
    const request = { input, init, url, mode, attributes };

    const isDirect = mode === 'direct' || mode === 'httpdns';
    const hasOtherWays = usesHttpdns || this.#routing.hasFallback(url.hostname);
    if (!isDirect || !hasOtherWays || init.dispatcher) {
      return this.#sender.send(request, [{ source: isDirect ? 'direct' : mode }]);
    }

    const { context } = this.#routing;
    const release = context.use();
    const send = (): Promise<Response> =>
      this.#sender.send(request, this.#routing.findRoutes(context, url.hostname, { usesHttpdns }));
    try {
      const subject = { domain: url.hostname, operation: 'business' } as const;
      return await (usesHttpdns ? this.#routing.observe(context, subject, send) : send());
    } finally {
      release();
    }
  };

  #apply(proxy: string | undefined, reason: string): void {
    if (proxy) this.#transport.setGlobalProxy(proxy);
    else this.#transport.clearGlobalProxy();
    this.#closeDnsFallback();
    this.#changeMode(reason);
    const change = { proxy: this.#transport.proxy !== undefined, reason };
    this.#events.report(NETWORK_EVENTS.PROXY_CHANGED, change);
    this.#proxyChanged.emit(change);
  }

  #settleMode(reason: string): void {
    if (this.#mode !== 'uninitialized') this.#changeMode(reason);
  }

  /** Derives the mode: a proxy takes precedence, then HTTP-DNS if it has an account. */
  #changeMode(reason: string): void {
    const from = this.#mode;
    if (this.#transport.proxy) this.#mode = 'proxy';
    else this.#mode = this.#mayUseHttpdns() && this.#routing.hasAccount ? 'httpdns' : 'direct';
    this.#routing.setProbing(this.#mode !== 'proxy');
    this.#resolver.setSuspended(this.#mode !== 'httpdns');
    if (from === this.#mode) return;
    this.#log(`Mode ${from} -> ${this.#mode} (${reason})`);
    const change = { from, to: this.#mode, reason };
    this.#events.report(NETWORK_EVENTS.MODE_CHANGED, change);
    this.#modeChanged.emit(change);
  }

  #mayUseHttpdns(): boolean {
    return !this.#isHttpdnsDisabled && this.#options.isHttpdnsAllowed();
  }

  #closeDnsFallback(): void {
    closeSoon(this.#dnsFallback);
    this.#dnsFallback = undefined;
  }

  #log(line: string): void {
    this.#options.log.info(`[network-runtime] ${line}`);
  }
}

function isManagedAddress(url: URL): boolean {
  const hosts = AppProfile.effective?.network?.policy?.httpdnsHostnames;
  if (hosts) return hosts.includes(url.hostname);
  return Object.values<string>(serviceOrigins).includes(url.origin);
}

let runtime: NetworkRuntime | undefined;

export function getNetworkRuntime(): NetworkRuntime {
  runtime ??= new NetworkRuntime({
    log: createCategoryLogger('NetworkRuntime'),
    globals: globalThis,
    getTrustedContext,
    readAddressMap: () => readAddressMap(process.env),
    getNoProxy: () => getNoProxyValueFromEnvironment(),
    shouldHandleRequest: isManagedAddress,
    isHttpdnsAllowed: () => AppProfile.network.isHttpdnsEnabled(),
    loadHttpdnsSdk,
    getCacheDirectory: () => getDeviceDataPath('network'),
    telemetrySink: (event) => trackingService.track(event),
  });
  return runtime;
}
