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
  /** The platform's own, which sends the requests in the end. */
  fetch: typeof globalThis.fetch;
}

/** Shorter than otherwise, because other addresses wait behind this one. */
const addressTimeout = 3000;
/** Every service of ours answers there. */
const healthCheckPath = '/algo/api/v1/ping';

/** Sends requests directly or through the one proxy of this process. */
export class ProxyTransport {
  readonly #options: ProxyTransportOptions;
  readonly #byAddress = new Map<string, Connections>();
  #direct: Connections | undefined;
  #proxy: GlobalProxy | undefined;

  constructor(options: ProxyTransportOptions) {
    this.#options = options;
  }

  /** The one that requests go through, if there is one. */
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

  /** Requests that run go on to their end; none after them uses their connections. */
  #closeAllAgents(): void {
    const all = [this.#direct, this.#proxy?.connections, ...this.#byAddress.values()];
    all.forEach(closeSoon);
    this.#byAddress.clear();
    this.#direct = undefined;
  }

  /** Looks for the host at this address; the certificate must still be the host's. */
  getResolvedIpAgent(host: string, address: string): Connections {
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
      dispatcher: this.getResolvedIpAgent(host, address),
    };
    return this.proxiedFetch(`https://${host}${healthCheckPath}`, options).then(
      () => true,
      () => false,
    );
  }

  /** What was meant for the proxy never leaves another way, also while that does not answer. */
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
    // The standard type of the options does not know about dispatchers.
    return this.#options.fetch(input, { ...standard, dispatcher } as RequestInit);
  }
}
