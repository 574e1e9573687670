import { applicationProxyHeader } from '#shared/address-map.ts';
import { CodedError } from '#shared/errors.ts';
import { observedLookup } from '../observation/system-dns.ts';
import {
  NETWORK_DIAGNOSTICS_OPERATION,
  NETWORK_RUNTIME_ALLOW_PRIVATE_NETWORK,
  NETWORK_RUNTIME_NO_REPLAY,
  NETWORK_RUNTIME_PHASE_OBSERVER,
  type NetworkFetch,
  type NetworkRequestInit,
} from '../request-options.ts';
import { closeSoon, type ConnectionFactory, type Connections } from './connections.ts';
import { isSocksProxy, parseProxyUrl } from './proxy-address.ts';
import { fixedLookup } from './lookups.ts';

interface GlobalProxy {
  url: URL;
  connections?: Connections;
}

interface ProxyTransportOptions {
  connections: ConnectionFactory;
  /** The platform's own `fetch`, which sends the requests. */
  fetch: typeof globalThis.fetch;
}

/** This time-out is short because other addresses are waiting to be tried. */
const addressTimeout = 3000;
/** All of our services respond on this path. */
const healthCheckPath = '/algo/api/v1/ping';

/** Sends requests directly or through this process's proxy. */
export class ProxyTransport {
  readonly #options: ProxyTransportOptions;
  readonly #byAddress = new Map<string, Connections>();
  #direct: Connections | undefined;
  #proxy: GlobalProxy | undefined;

  constructor(options: ProxyTransportOptions) {
    this.#options = options;
  }

  /** Returns the current proxy, if there is one. */
  get proxy(): URL | undefined {
    return this.#proxy?.url;
  }

  setGlobalProxy(address: string): void {
    const url = parseProxyUrl(address);
    if (isSocksProxy(url)) throw new CodedError('PROXY_URL_INVALID');
    this.clearGlobalProxy();
    this.#proxy = { url };
  }

  clearGlobalProxy(): void {
    this.#closeAllAgents();
    this.#proxy = undefined;
  }

  /** Closes all pools. Running requests finish, but new ones get new connections. */
  #closeAllAgents(): void {
    const all = [this.#direct, this.#proxy?.connections, ...this.#byAddress.values()];
    all.forEach(closeSoon);
    this.#byAddress.clear();
    this.#direct = undefined;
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

  /**
   * Sends a request. While a proxy is set it never falls back to a direct connection, even if the proxy is down.
   */
  readonly proxiedFetch: NetworkFetch = async (input, init = {}) => {
    const proxy = this.#proxy;
    if (proxy && !init.dovriLoopbackDirect) {
      proxy.connections ??= this.#options.connections.throughProxy(proxy.url);
      return this.#send(proxy.connections, input, init);
    }
    this.#direct ??= this.#options.connections.direct();
    return this.#send(init.dispatcher ?? this.#direct, input, init);
  };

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
      [NETWORK_RUNTIME_NO_REPLAY]: mustNotReplay,
      [NETWORK_RUNTIME_ALLOW_PRIVATE_NETWORK]: _private,
      ...standard
    } = init;
    const dispatcher: Pick<Connections, 'dispatch'> = {
      dispatch: (options, handler) =>
        connections.dispatch({ ...options, headersTimeout, bodyTimeout }, handler),
    };
    if (mustNotReplay) standard.redirect = 'manual';
    const { url, headers } = input instanceof Request ? input : { url: input };
    if (this.#options.connections.isMapped(new URL(url).hostname)) {
      standard.headers = new Headers(standard.headers ?? headers);
      standard.headers.set(applicationProxyHeader, this.#proxy?.url.href ?? '');
    }
    // The standard options type has no `dispatcher` field.
    return this.#options.fetch(input, { ...standard, dispatcher } as RequestInit);
  }
}
