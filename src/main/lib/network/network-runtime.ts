import type { LookupFunction } from 'node:net';
import type { SecureContext } from 'node:tls';
import { getDeviceDataPath } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import type { AddressMap } from '#shared/address-map.ts';
import { untilAborted } from '#shared/async/abort.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { isLoopbackHost } from '#shared/loopback-host.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { NETWORK_EVENTS } from '#shared/tracking-events/network.ts';
import { buildNoProxySummary, getNoProxyValueFromEnvironment } from './bypass-list.ts';
import type { AppliedHttpdnsPolicy } from './httpdns/account-policy.ts';
import { DNSCacheStore } from './httpdns/dns-cache-store.ts';
import { DnsFallback } from './httpdns/dns-fallback.ts';
import { DNSResolverImpl } from './httpdns/dns-resolver.ts';
import { type HttpdnsSdk, loadHttpdnsSdk } from './httpdns/httpdns-client.ts';
import { describeHttpdnsUse, type FallbackIPs, HttpdnsRouting } from './httpdns/httpdns-routing.ts';
import { AttemptLog, type AttemptRecord } from './observation/attempt-log.ts';
import { type NetworkEvent, NetworkEvents } from './observation/network-events.ts';
import { getTrustedContextOf, isManagedAddress } from './own-servers.ts';
import { getProxyDiagnostics } from './proxy/proxy-diagnostics.ts';
import { getCurrentProxySnapshot } from './proxy/proxy-snapshot.ts';
import { getSystemProxyResolver } from './proxy/system-proxy-resolver.ts';
import { isPublicWebAddress, refuseAddress } from '#platform/sandbox-network/public-address.ts';
import { NETWORK_RUNTIME_PUBLIC_ONLY, type NetworkFetch, requestUrl } from './request-options.ts';
import { RequestSender } from './request-sender.ts';
import { readAddressMap } from './transport/address-map.ts';
import { ConnectionFactory, type Connections } from './transport/connections.ts';
import { describeProxy, type ProxySource } from './transport/proxy-address.ts';
import { ProxyTransport, type ResolveSystemProxy } from './transport/proxy-transport.ts';
import { replaceGlobals } from './transport/replace-globals.ts';

export type NetworkMode = 'uninitialized' | 'direct' | 'proxy' | 'httpdns';

interface NetworkRuntimeOptions {
  log: CategoryLogger;
  /** The global object, whose `fetch` is replaced for libraries that accept no custom one. */
  globals: { fetch: typeof globalThis.fetch };
  getTrustedContext: (hostname: string) => SecureContext;
  readAddressMap: () => AddressMap | undefined;
  /** Resolves host names. The default is the system's resolver. */
  lookup?: LookupFunction;
  /** Returns the list of hosts that bypass the proxy. */
  getNoProxy: () => string | undefined;
  /** Decides each request's route while the proxy is the system's. */
  systemProxyResolver?: ResolveSystemProxy;
  /** Returns whether the host is one of the product's own. Only those are resolved through HTTP-DNS. */
  shouldHandleRequest: (url: URL) => boolean;
  isHttpdnsAllowed: () => boolean;
  loadHttpdnsSdk: (fetch: NetworkFetch) => Promise<HttpdnsSdk>;
  /** Returns the directory of the disk DNS cache. */
  getCacheDirectory: () => string;
  telemetrySink: (event: NetworkEvent) => void;
}

/**
 * Routes every HTTP request of this process. A change of proxy or account applies to requests that start
 * afterwards.
 */
export class NetworkRuntime {
  readonly #options: NetworkRuntimeOptions;
  readonly #connections: ConnectionFactory;
  readonly #transport: ProxyTransport;
  readonly #events: NetworkEvents;
  readonly #streamEvents: NetworkEvents;
  readonly #resolver: DNSResolverImpl;
  readonly #routing: HttpdnsRouting;
  readonly #dnsFallback: DnsFallback;
  readonly #attempts: AttemptLog;
  readonly #sender: RequestSender;
  readonly #listenerFailed = (error: unknown): void =>
    this.#options.log.warn('[network-runtime] Failed to notify a listener', error);
  readonly #modeChanged = new Emitter<{ from: NetworkMode; to: NetworkMode; reason: string }>(
    this.#listenerFailed,
  );
  readonly #proxyChanged = new Emitter<{ proxy: boolean; source: ProxySource; reason: string }>(
    this.#listenerFailed,
  );
  readonly #proxyLost = new Emitter(this.#listenerFailed);
  readonly onModeChange = this.#modeChanged.on;
  readonly onProxyChange = this.#proxyChanged.on;
  /** Fires when requests go past a system proxy because it no longer listens. */
  readonly onProxyLost = this.#proxyLost.on;
  #mode: NetworkMode = 'uninitialized';
  #endpoint = '';
  #isHttpdnsDisabled = false;
  #restoreGlobals: Dispose | undefined;
  #hold: Promise<void> | undefined;

  constructor(options: NetworkRuntimeOptions) {
    const { globals, log } = options;
    this.#options = options;
    this.#connections = new ConnectionFactory(options);
    const connections = this.#connections;
    this.#transport = new ProxyTransport({
      connections,
      fetch: globals.fetch,
      onProxyLost: () => this.#proxyLost.emit(),
      log,
    });
    this.#events = new NetworkEvents({ sink: options.telemetrySink, log });
    this.#streamEvents = new NetworkEvents({ sink: options.telemetrySink, log });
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
    this.#dnsFallback = new DnsFallback({ connections, routing: this.#routing });
  }

  get mode(): NetworkMode {
    return this.#mode;
  }

  /** Initialises the runtime once the proxy is known. Earlier requests go out directly. */
  initialize(
    options: { endpointOverride?: string; proxy?: string; proxySource?: ProxySource } = {},
  ): void {
    if (this.#mode !== 'uninitialized') {
      this.#log(`Already initialized (mode=${this.#mode}), skipping`);
      return;
    }
    this.#apply(options.proxy, options.proxySource ?? 'manual', 'initialize');
    this.#endpoint = options.endpointOverride ?? '';
    this.#restoreGlobals = replaceGlobals(
      this.#options.globals,
      this.#fetch,
      this.#transport.dispatch,
    );
    this.#log(`Initialized in ${this.#mode} mode`);
  }

  /**
   * Sets or clears the proxy. An invalid URL throws and changes nothing, so that proxied traffic never falls
   * back to a direct connection.
   */
  setProxy(proxy: string | undefined, source: ProxySource = 'manual'): void {
    const isSet = Boolean(proxy) && source !== 'direct';
    this.#apply(proxy, source, isSet ? 'setProxy' : 'clearProxy');
    if (!isSet) this.#log(`Proxy cleared, mode=${this.#mode}`);
  }

  /** Makes new requests wait until the proxy is decided. The next change of proxy ends the hold too. */
  holdRequests(decided: Promise<void>): void {
    this.#hold = decided;
    void decided.then(() => {
      if (this.#hold === decided) this.#hold = undefined;
    });
  }

  /** Rejects unless a request for `url` through the proxy gets a response. The current proxy stays. */
  testProxy(proxyUrl: string, url: string, timeoutMs: number): Promise<void> {
    return this.#transport.testProxy(proxyUrl, url, timeoutMs);
  }

  /** Returns the rules that apply to a URL's host. */
  describeHost(url: URL): { isManaged: boolean; isMapped: boolean; bypassesProxy: boolean } {
    return {
      isManaged: this.#options.shouldHandleRequest(url),
      isMapped: this.#connections.isMapped(url.hostname),
      bypassesProxy: this.#connections.bypassesProxy(url),
    };
  }

  /** Resolves a host through HTTP-DNS alone, for diagnostics. */
  resolveHttpdns(host: string, timeoutMs: number) {
    return this.#routing.diagnose(host, timeoutMs, { enabled: this.#mode === 'httpdns' });
  }

  onAttemptFailed(listener: (attempt: AttemptRecord) => void): Dispose {
    return this.#attempts.onFailure(listener);
  }

  configureHTTPDNS(accountId: string, secretKey: string, policy: AppliedHttpdnsPolicy): void {
    this.#routing.setAccount({ accountId, secretKey }, policy);
    this.#routing.reportHttpdnsPolicy(policy);
    this.#settleMode('configureHTTPDNS');
  }

  clearHTTPDNSCredentials(policy: AppliedHttpdnsPolicy): void {
    if (this.#routing.hasAccount) this.#routing.setAccount(undefined, policy);
    this.#routing.reportHttpdnsPolicy(policy);
    this.#settleMode('clearHTTPDNSCredentials', { alwaysAnnounce: true });
  }

  disableHTTPDNS(): void {
    this.#isHttpdnsDisabled = true;
    this.#dnsFallback.close();
    this.#routing.resetCacheMemory();
    this.#settleMode('disableHTTPDNS', { alwaysAnnounce: true });
    this.#log(`HTTPDNS disabled, mode=${this.#mode}`);
  }

  /** Sets the addresses to try when a domain is unreachable at the address that the system resolves. */
  configureFallbackIPs(map: FallbackIPs): void {
    this.#routing.setFallbackIPs(map);
    this.#settleMode('configureFallbackIPs');
  }

  getFallbackDomains(): string[] {
    return this.#routing.fallbackDomains;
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
    return this.#dnsFallback.getDispatcher(url.hostname, isManaged);
  }

  /** Returns the proxy for code that opens its own connections, or undefined for a direct one. */
  async findProxyFor(url: URL): Promise<URL | undefined> {
    return this.describeHost(url).bypassesProxy ? undefined : this.#transport.findProxyFor(url);
  }

  getNetworkDiagnosticsState(): Record<string, unknown> {
    return {
      mode: this.#mode,
      endpoint: this.#endpoint,
      proxy: this.#transport.proxy && describeProxy(this.#transport.proxy),
      proxyRoutes: this.#transport.getRouteRecords(),
      proxyDiagnostics: getProxyDiagnostics().getProxyDiagnosticsSnapshot(),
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

  /** Reports the progress of a stream of messages, and keeps the latest reports apart from the other events. */
  recordNetworkStreamLifecycleEvent({ event, ...record }: { event: string }): void {
    this.#streamEvents.report(event, record);
  }

  getRecentNetworkStreamEvents(count?: number): NetworkEvent[] {
    return this.#streamEvents.values(count);
  }

  async getDnsCacheSummary(): Promise<Record<string, unknown>> {
    return {
      cachedHostCount: await this.#routing.countCacheEntries(),
      fallbackDomainCount: this.#routing.fallbackDomains.length,
      httpdns: { configured: this.#routing.hasAccount, health: this.#resolver.health },
    };
  }

  /** Restores the initial state. */
  reset(): void {
    this.#restoreGlobals?.();
    this.#restoreGlobals = undefined;
    this.#dnsFallback.close();
    this.#transport.clearGlobalProxy();
    this.#routing.reset();
    this.#resolver.setSuspended(true);
    this.#endpoint = '';
    this.#isHttpdnsDisabled = false;
    this.#mode = 'uninitialized';
    this.#log('Reset to uninitialized');
  }

  readonly #fetch: NetworkFetch = async (input, init = {}) => {
    const url = requestUrl(input);
    while (this.#hold && !isLoopbackHost(url.hostname)) {
      await untilAborted(this.#hold, init.signal ?? undefined);
    }
    const isPublicOnly = init[NETWORK_RUNTIME_PUBLIC_ONLY] === true;
    if (isPublicOnly && !isPublicWebAddress(url.href)) throw refuseAddress(url.host);
    const mode = this.#mode;
    const isManaged = this.#options.shouldHandleRequest(url);
    const usesHttpdns = mode === 'httpdns' && isManaged;
    const attributes = describeHttpdnsUse({ isManaged, mode, isEnabled: this.#mayUseHttpdns() });
    const request = { input, init, url, mode, attributes };

    const isDirect = mode === 'direct' || mode === 'httpdns';
    const hasOtherWays = usesHttpdns || this.#routing.hasFallback(url.hostname);
    if (!isDirect || !hasOtherWays || init.dispatcher || isPublicOnly) {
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

  #apply(proxy: string | undefined, source: ProxySource, reason: string): void {
    if (proxy && source !== 'direct') this.#installProxy(proxy, source);
    else this.#transport.clearGlobalProxy();
    this.#hold = undefined;
    this.#dnsFallback.close();
    this.#changeMode(reason, { alwaysAnnounce: true });
    const change = { proxy: this.#transport.isGlobalProxyActive(), source, reason };
    this.#events.report(NETWORK_EVENTS.PROXY_CHANGED, change);
    this.#proxyChanged.emit(change);
  }

  #installProxy(proxy: string, source: ProxySource): void {
    try {
      this.#transport.setGlobalProxy(proxy, source, this.#options.systemProxyResolver);
    } catch (error) {
      this.#options.log.error('[network-runtime] Invalid proxy configuration:', error);
      throw error;
    }
    this.#log(`Proxy set: ${describeProxy(new URL(proxy))}`);
  }

  #settleMode(reason: string, options?: { alwaysAnnounce: boolean }): void {
    if (this.#mode !== 'uninitialized') this.#changeMode(reason, options);
  }

  /** Derives the mode: a proxy takes precedence, then HTTP-DNS if it has an account. */
  #changeMode(reason: string, { alwaysAnnounce = false } = {}): void {
    const from = this.#mode;
    if (this.#transport.isGlobalProxyActive()) this.#mode = 'proxy';
    else this.#mode = this.#mayUseHttpdns() && this.#routing.hasAccount ? 'httpdns' : 'direct';
    this.#routing.setProbing(this.#mode !== 'proxy');
    this.#resolver.setSuspended(this.#mode !== 'httpdns');
    if (from === this.#mode && !alwaysAnnounce) return;
    this.#log(`Mode ${from} -> ${this.#mode} (${reason})`);
    const change = { from, to: this.#mode, reason };
    this.#events.report(NETWORK_EVENTS.MODE_CHANGED, change);
    this.#modeChanged.emit(change);
  }

  #mayUseHttpdns(): boolean {
    return !this.#isHttpdnsDisabled && this.#options.isHttpdnsAllowed();
  }

  #log(line: string): void {
    this.#options.log.info(`[network-runtime] ${line}`);
  }
}

let runtime: NetworkRuntime | undefined;

export function getNetworkRuntime(): NetworkRuntime {
  runtime ??= new NetworkRuntime({
    log: createCategoryLogger('NetworkRuntime'),
    globals: globalThis,
    getTrustedContext: getTrustedContextOf,
    readAddressMap: () => readAddressMap(process.env),
    getNoProxy: () => getCurrentProxySnapshot().noProxy ?? getNoProxyValueFromEnvironment(),
    systemProxyResolver: getSystemProxyResolver().resolveProxy,
    shouldHandleRequest: isManagedAddress,
    isHttpdnsAllowed: () => AppProfile.network.isHttpdnsEnabled(),
    loadHttpdnsSdk,
    getCacheDirectory: () => getDeviceDataPath('network'),
    telemetrySink: (event) => trackingService.track(event),
  });
  return runtime;
}
