import { applicationProxyHeader } from '#shared/address-map.ts';
import { isLocalHost, normalizeHost } from '#platform/sandbox-network/local-addresses.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { CodedError } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { isProxyUnavailableFailure } from '../network-error.ts';
import { observedLookup } from '../observation/system-dns.ts';
import { refuseAddress } from '#platform/sandbox-network/public-address.ts';
import {
  NETWORK_DIAGNOSTICS_OPERATION,
  NETWORK_RUNTIME_ACTUAL_ROUTE_OBSERVER,
  NETWORK_RUNTIME_ALLOW_PRIVATE_NETWORK,
  NETWORK_RUNTIME_NO_REPLAY,
  NETWORK_RUNTIME_PHASE_OBSERVER,
  NETWORK_RUNTIME_PUBLIC_ONLY,
  type NetworkFetch,
  type NetworkRequestInit,
  requestUrl,
} from '../request-options.ts';
import { closeSoon, type ConnectionFactory, type Connections } from './connections.ts';
import { isSocksProxy, parseProxyUrl } from './proxy-address.ts';
import { limitBody } from './limit-body.ts';
import { fixedLookup } from './lookups.ts';
import { ProxyRouteRecords } from './proxy-route-records.ts';
import { ProxySuspicion } from './proxy-suspicion.ts';
import { mayReplay } from './replay.ts';

/** Returns the system's decision for a URL, such as "DIRECT" or "PROXY host:8080". */
export type ResolveSystemProxy = (url: string) => Promise<string>;

interface GlobalProxy {
  url: URL;
  connections?: Connections;
  routes: ProxyRouteRecords;
  /** Only a system proxy has these, because only it may be bypassed. */
  resolver?: ResolveSystemProxy;
  suspicion?: ProxySuspicion;
}

interface ProxyTransportOptions {
  connections: ConnectionFactory;
  /** The platform's own `fetch`, which sends the requests. */
  fetch: typeof globalThis.fetch;
  /** Called when a system proxy that was in use no longer listens. */
  onProxyLost: () => void;
  log: CategoryLogger;
}

/** This time-out is short because other addresses are waiting to be tried. */
const addressTimeout = 3000;
/** All of our services respond on this path. */
export const healthCheckPath = '/algo/api/v1/ping';
const systemRouteTimeoutMs = 1000;

/** Sends requests directly or through this process's proxy. */
export class ProxyTransport {
  readonly #options: ProxyTransportOptions;
  readonly #byAddress = new Map<string, Connections>();
  #direct: Connections | undefined;
  #toPublic: Connections | undefined;
  #proxy: GlobalProxy | undefined;

  constructor(options: ProxyTransportOptions) {
    this.#options = options;
  }

  /** Returns the current proxy, if there is one. */
  get proxy(): URL | undefined {
    return this.#proxy?.url;
  }

  isGlobalProxyActive(): boolean {
    return this.#proxy !== undefined;
  }

  /** Returns how the requests to each host have ended since the proxy was set. */
  getRouteRecords() {
    return this.#proxy?.routes.snapshot();
  }

  setGlobalProxy(address: string, source = 'manual', resolver?: ResolveSystemProxy): void {
    const url = parseProxyUrl(address);
    if (isSocksProxy(url)) throw new CodedError('PROXY_URL_INVALID');
    this.clearGlobalProxy();
    const { log } = this.#options;
    const routes = new ProxyRouteRecords();
    this.#proxy =
      source === 'system'
        ? { url, routes, resolver, suspicion: new ProxySuspicion({ proxy: url, log }) }
        : { url, routes };
  }

  clearGlobalProxy(): void {
    this.#closeAllAgents();
    this.#proxy?.suspicion?.dispose();
    this.#proxy = undefined;
  }

  /** Closes all pools. Running requests finish, but new ones get new connections. */
  #closeAllAgents(): void {
    const all = [
      this.#direct,
      this.#toPublic,
      this.#proxy?.connections,
      ...this.#byAddress.values(),
    ];
    all.forEach(closeSoon);
    this.#byAddress.clear();
    this.#direct = undefined;
    this.#toPublic = undefined;
  }

  /** Returns a pool that connects to `address`. The certificate must still match `host`. */
  getResolvedIpAgent(host: string, address: string): Connections {
    const key = `${host}|${address}`;
    const known = this.#byAddress.get(key);
    if (known) return known;
    const lookup = fixedLookup(host, address, observedLookup);
    const connections = this.#options.connections.direct({ lookup, timeout: addressTimeout });
    this.#byAddress.set(key, connections);
    return connections;
  }

  /** Returns whether the server at `address` responds for `host`, with any status. */
  async probeAddress(host: string, address: string): Promise<boolean> {
    const options: NetworkRequestInit = {
      method: 'HEAD',
      redirect: 'manual',
      dovriRequestTimeoutMs: addressTimeout,
      dispatcher: this.getResolvedIpAgent(host, address),
    };
    return this.proxiedFetch(`https://${host}${healthCheckPath}`, options).then(
      () => true,
      () => false,
    );
  }

  /** Sends one request through a proxy that is not installed. Rejects unless some response arrives. */
  async testProxy(proxyUrl: string, url: string, timeoutMs: number): Promise<void> {
    // The development servers are never reached through a proxy, so they can prove nothing.
    if (this.#options.connections.isMapped(new URL(url).hostname)) return;
    const proxy = parseProxyUrl(proxyUrl);
    if (isSocksProxy(proxy)) {
      const { fetchThroughSocksProxy } = await import('./socks-connection.ts');
      return fetchThroughSocksProxy(proxyUrl, url, timeoutMs);
    }
    const connections = this.#options.connections.throughProxy(proxy);
    try {
      await withDeadline(timeoutMs, (signal) =>
        this.#send(connections, url, { method: 'HEAD', redirect: 'manual', signal }),
      );
    } finally {
      closeSoon(connections);
    }
  }

  /** Returns the proxy that a connection to `url` must use, if any. */
  async findProxyFor(url: URL): Promise<URL | undefined> {
    const proxy = this.#proxy;
    const route = proxy?.resolver && (await resolveSystemProxyRoute(url.href, proxy.resolver));
    return route === 'direct' || proxy?.suspicion?.isSuspected ? undefined : proxy?.url;
  }

  /** Dispatches the requests of code that does not use `proxiedFetch`. */
  readonly dispatch: Connections['dispatch'] = (options, handler) => {
    const proxy = this.#proxy;
    const isUsable = proxy && !proxy.suspicion?.isSuspected;
    return (isUsable ? this.#getProxyAgent(proxy) : this.#getDirectAgent()).dispatch(
      options,
      handler,
    );
  };

  /** Sends a request. It leaves directly when a system proxy is down, but never when a manual one is. */
  readonly proxiedFetch: NetworkFetch = async (input, init = {}) => {
    const proxy = this.#proxy;
    if (!proxy || init.dovriLoopbackDirect) return this.#sendDirect(input, init);
    const url = input instanceof Request ? input.url : String(input);
    // Only these connections check the address.
    if (
      (init.dispatcher || init[NETWORK_RUNTIME_PUBLIC_ONLY]) &&
      this.#options.connections.bypassesProxy(new URL(url))
    ) {
      return this.#sendDirect(input, init);
    }
    const isExempt =
      proxy.resolver && (await resolveSystemProxyRoute(url, proxy.resolver)) === 'direct';
    // The proxy changed during the wait, and its connections are closing.
    if (proxy !== this.#proxy) return this.proxiedFetch(input, init);
    if (isExempt || proxy.suspicion?.isSuspected) return this.#sendDirect(input, init);
    // A proxy on this computer would connect to any address.
    if (init[NETWORK_RUNTIME_PUBLIC_ONLY]) {
      await this.#options.connections.assertPublic(new URL(url).hostname);
    }
    return this.#fetchViaProxyWithProxyFallback(proxy, input, init);
  };

  async #fetchViaProxyWithProxyFallback(
    proxy: GlobalProxy,
    input: string | URL | Request,
    init: NetworkRequestInit,
  ): Promise<Response> {
    const { host } = requestUrl(input);
    try {
      const response = await this.#send(this.#getProxyAgent(proxy), input, init);
      proxy.routes.record(host, 'successes');
      return response;
    } catch (error) {
      proxy.routes.record(host, 'failures');
      const isDown =
        isProxyUnavailableFailure(error) && (await proxy.suspicion?.confirmUnreachable());
      if (isDown) this.#options.onProxyLost();
      if (!isDown || !mayReplay(error, input, init)) throw error;
      return this.#sendDirect(input, init);
    }
  }

  #sendDirect(input: string | URL | Request, init: NetworkRequestInit): Promise<Response> {
    if (this.#proxy) init[NETWORK_RUNTIME_ACTUAL_ROUTE_OBSERVER]?.('direct');
    const connections = init[NETWORK_RUNTIME_PUBLIC_ONLY]
      ? (this.#toPublic ??= this.#options.connections.directToPublic())
      : this.#getDirectAgent();
    return this.#send(init.dispatcher ?? connections, input, init);
  }

  #getDirectAgent(): Connections {
    this.#direct ??= this.#options.connections.direct();
    return this.#direct;
  }

  #getProxyAgent(proxy: GlobalProxy): Connections {
    proxy.connections ??= this.#options.connections.throughProxy(proxy.url);
    return proxy.connections;
  }

  async #send(
    connections: Pick<Connections, 'dispatch'>,
    input: string | URL | Request,
    init: NetworkRequestInit,
  ): Promise<Response> {
    const {
      dovriRequestTimeoutMs: headersTimeout,
      dovriBodyIdleTimeoutMs: bodyTimeout,
      dovriLoopbackDirect: _loopback,
      [NETWORK_RUNTIME_PHASE_OBSERVER]: _observer,
      [NETWORK_DIAGNOSTICS_OPERATION]: _operation,
      [NETWORK_RUNTIME_ACTUAL_ROUTE_OBSERVER]: _route,
      [NETWORK_RUNTIME_NO_REPLAY]: mustNotReplay,
      [NETWORK_RUNTIME_ALLOW_PRIVATE_NETWORK]: _private,
      [NETWORK_RUNTIME_PUBLIC_ONLY]: _public,
      ...standard
    } = init;
    const { headers } = input instanceof Request ? input : {};
    const url = requestUrl(input);
    const isLocal = leadsHere(url);
    const dispatcher: Pick<Connections, 'dispatch'> = {
      dispatch: (options, handler) => {
        const limited = { ...options, headersTimeout, bodyTimeout };
        const target = new URL(options.origin ?? url);
        if (isLocal || target.hostname === url.hostname) {
          return connections.dispatch(limited, handler);
        }
        void this.#routeRedirect(connections, url, target).then(
          (route) => route.dispatch(limited, handler),
          (error: Error) => handler.onError?.(error),
        );
        return true;
      },
    };
    if (mustNotReplay) standard.redirect = 'manual';
    if (this.#options.connections.isMapped(url.hostname)) {
      standard.headers = new Headers(standard.headers ?? headers);
      const proxy = this.#proxy?.suspicion?.isSuspected ? undefined : this.#proxy;
      standard.headers.set(applicationProxyHeader, proxy?.url.href ?? '');
    }
    // The standard options type has no `dispatcher` field.
    return limitBody(await this.#options.fetch(input, { ...standard, dispatcher } as RequestInit));
  }

  /**
   * By a redirect, a server could have requests of its choice sent to programs on this computer. Only a server of the local
   * network may lead to others there.
   */
  async #routeRedirect(
    connections: Pick<Connections, 'dispatch'>,
    from: URL,
    to: URL,
  ): Promise<Pick<Connections, 'dispatch'>> {
    if (leadsHere(to)) throw refuseAddress(to.host);
    const factory = this.#options.connections;
    const isFromPublic = await factory.assertPublic(from.hostname).then(
      () => true,
      () => false,
    );
    if (!isFromPublic) return connections;
    if (connections !== this.#proxy?.connections || factory.bypassesProxy(to)) {
      return (this.#toPublic ??= factory.directToPublic());
    }
    await factory.assertPublic(to.hostname);
    return connections;
  }
}

function leadsHere(address: URL): boolean {
  return isLocalHost(normalizeHost(address.hostname));
}

/** Returns "direct" only if the system says so in time. */
async function resolveSystemProxyRoute(
  url: string,
  resolver: ResolveSystemProxy,
): Promise<'direct' | 'proxy'> {
  const answer = await withDeadline(systemRouteTimeoutMs, () => resolver(url)).catch(() => '');
  return answer.split(';')[0]?.trim().toUpperCase() === 'DIRECT' ? 'direct' : 'proxy';
}
