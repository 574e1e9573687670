import { CodedError } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { isProxyUnavailableFailure } from '../network-error.ts';
import { observedLookup } from '../observation/system-dns.ts';
import {
  NETWORK_DIAGNOSTICS_OPERATION,
  NETWORK_RUNTIME_ACTUAL_ROUTE_OBSERVER,
  NETWORK_RUNTIME_ALLOW_PRIVATE_NETWORK,
  NETWORK_RUNTIME_NO_REPLAY,
  NETWORK_RUNTIME_PHASE_OBSERVER,
  type NetworkFetch,
  type NetworkRequestInit,
} from '../request-options.ts';
import { closeSoon, type ConnectionFactory, type Connections } from './connections.ts';
import { DeadProxyWatch } from './dead-proxy.ts';
import { isSocksProxy, parseProxyUrl } from './proxy-address.ts';
import { fixedLookup } from './lookups.ts';
import { mayReplay } from './replay.ts';
import { resolveSystemProxyRoute, type SystemProxyResolver } from './system-route.ts';

export type ProxySource = 'manual' | 'system';

interface GlobalProxy {
  url: URL;
  source: ProxySource;
  resolver: SystemProxyResolver | undefined;
  connections?: Connections;
}

interface ProxyTransportOptions {
  connections: ConnectionFactory;
  /** The platform's own, which sends the requests in the end. */
  fetch: typeof globalThis.fetch;
  log: CategoryLogger;
}

/** Shorter than otherwise, because other addresses wait behind this one. */
const addressTimeout = 3000;

/** Sends requests directly or through the one proxy of this process. */
export class ProxyTransport {
  readonly #options: ProxyTransportOptions;
  readonly #deadProxy: DeadProxyWatch;
  readonly #byAddress = new Map<string, Connections>();
  #direct: Connections | undefined;
  #proxy: GlobalProxy | undefined;

  constructor(options: ProxyTransportOptions) {
    this.#options = options;
    this.#deadProxy = new DeadProxyWatch({ log: options.log });
  }

  /** The one that requests go through, if there is one. */
  get proxy(): URL | undefined {
    return this.#proxy?.url;
  }

  /** The resolver says for each address whether the system wants the proxy for it. */
  setGlobalProxy(
    address: string,
    source: ProxySource = 'manual',
    resolver?: SystemProxyResolver,
  ): void {
    const url = parseProxyUrl(address);
    if (isSocksProxy(url)) throw new CodedError('PROXY_URL_INVALID');
    this.clearGlobalProxy();
    this.#proxy = { url, source, resolver: source === 'system' ? resolver : undefined };
  }

  clearGlobalProxy(): void {
    this.#deadProxy.forget();
    this.#closeAllAgents();
    this.#proxy = undefined;
  }

  /** Requests that run go on to their end; none after them uses their connections. */
  #closeAllAgents(): void {
    const all = [this.#direct, this.#proxy?.connections, ...this.#byAddress.values()];
    all.forEach(closeSoon);
    this.#byAddress.clear();
    this.#direct = undefined;
  }

  /** Looks for the host at this address; the certificate must still be the host's. */
  connectionsTo(host: string, address: string): Connections {
    const key = `${host}|${address}`;
    const known = this.#byAddress.get(key);
    if (known) return known;
    const lookup = fixedLookup(host, address, observedLookup);
    const connections = this.#options.connections.direct({ lookup, timeout: addressTimeout });
    this.#byAddress.set(key, connections);
    return connections;
  }

  /** Whether the server at the address answers for the host, whatever it says. */
  async probeAddress(host: string, address: string): Promise<boolean> {
    const options: NetworkRequestInit = {
      method: 'HEAD',
      redirect: 'manual',
      dovriRequestTimeoutMs: addressTimeout,
      dispatcher: this.connectionsTo(host, address),
    };
    return this.proxiedFetch(`https://${host}/algo/api/v1/ping`, options).then(
      () => true,
      () => false,
    );
  }

  readonly proxiedFetch: NetworkFetch = async (input, init = {}) => {
    const proxy = this.#proxy;
    const sendDirectly = (): Promise<Response> => {
      this.#direct ??= this.#options.connections.direct();
      return this.#send(init.dispatcher ?? this.#direct, input, init);
    };
    if (!proxy || init.dovriLoopbackDirect) return sendDirectly();

    if (await this.#isLeftOut(proxy, input)) {
      init[NETWORK_RUNTIME_ACTUAL_ROUTE_OBSERVER]?.('direct');
      return sendDirectly();
    }
    proxy.connections ??= this.#options.connections.throughProxy(proxy.url);
    try {
      return await this.#send(proxy.connections, input, init);
    } catch (error) {
      if (!(await this.#isDead(proxy, error)) || !mayReplay(error, input, init)) throw error;
      init[NETWORK_RUNTIME_ACTUAL_ROUTE_OBSERVER]?.('direct');
      return sendDirectly();
    }
  };

  async #isLeftOut(proxy: GlobalProxy, input: string | URL | Request): Promise<boolean> {
    if (this.#deadProxy.isSuspected()) return true;
    if (!proxy.resolver) return false;
    const address = input instanceof Request ? input.url : String(input);
    return (await resolveSystemProxyRoute(address, proxy.resolver)) === 'direct';
  }

  /**
   * Whether the request failed because the system's proxy has gone. A proxy that the user chose is never
   * given up: what was meant for it must not leave another way.
   */
  async #isDead(proxy: GlobalProxy, error: unknown): Promise<boolean> {
    if (proxy.source === 'manual' || !isProxyUnavailableFailure(error)) return false;
    if (this.#deadProxy.isSuspected()) return true;
    if (await this.#deadProxy.isListening(proxy.url)) return false;
    if (this.#proxy === proxy) this.#deadProxy.markProxySuspectedNow(proxy.url);
    return true;
  }

  #send(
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
      ...standard
    } = init;
    const dispatcher: Pick<Connections, 'dispatch'> = {
      dispatch: (options, handler) =>
        connections.dispatch({ ...options, headersTimeout, bodyTimeout }, handler),
    };
    if (mustNotReplay) standard.redirect = 'manual';
    // The standard type of the options does not know about dispatchers.
    return this.#options.fetch(input, { ...standard, dispatcher } as RequestInit);
  }
}
