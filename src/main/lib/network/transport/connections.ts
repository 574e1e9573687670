import { createRequire } from 'node:module';
import type { LookupFunction } from 'node:net';
import type { SecureContext } from 'node:tls';
import type * as Undici from 'undici';
import Agent from 'undici/lib/dispatcher/agent.js';
import { assertPublicHost, publicLookup } from '#platform/sandbox-network/public-address.ts';
import type { AddressMap } from '#shared/address-map.ts';
import { isProxyBypassed } from '../bypass-list.ts';
import { markProxyUnavailable } from '../network-error.ts';
import { observedLookup } from '../observation/system-dns.ts';
import { connectTimeout, createConnector } from './connector.ts';
import { proxyCredentials } from './proxy-address.ts';

/** The time that a proxy has to open a connection for an encrypted request. */
const tunnelTimeout = 20_000;

/** Dispatches requests over pooled connections. */
export interface Connections {
  dispatch: Undici.Dispatcher['dispatch'];
  close: () => Promise<void>;
}

interface ConnectionsOptions {
  /** Returns the authorities that the connection to a host may trust. */
  getTrustedContext: (hostname: string) => SecureContext;
  readAddressMap: () => AddressMap | undefined;
  getNoProxy: () => string | undefined;
  lookup?: LookupFunction;
}

/** Creates direct and proxied connection pools. The HTTP library loads with the first one. */
export class ConnectionFactory {
  readonly #options: ConnectionsOptions;

  constructor(options: ConnectionsOptions) {
    this.#options = options;
  }

  /** Returns whether the address map redirects the host to this machine. */
  isMapped(hostname: string): boolean {
    return this.#options.readAddressMap()?.hosts[hostname] !== undefined;
  }

  /** Creates a pool that connects directly, using `lookup` or else the system resolver. */
  direct(options: { lookup?: LookupFunction; timeout?: number } = {}): Connections {
    return new Agent({ connect: createConnector({ ...this.#options, ...options }) });
  }

  /** Creates a pool that connects directly, and only to public addresses. */
  directToPublic(): Connections {
    return this.direct({ lookup: publicLookup(this.#lookup) });
  }

  get #lookup(): LookupFunction {
    return this.#options.lookup ?? observedLookup;
  }

  /** Throws "ADDRESS_NOT_PUBLIC" if the host has an address that is not public. */
  async assertPublic(hostname: string): Promise<void> {
    if (!this.isMapped(hostname)) await assertPublicHost(hostname, this.#lookup);
  }

  /** Returns whether requests to the origin leave directly even while a proxy is set. */
  bypassesProxy(origin: URL): boolean {
    return this.isMapped(origin.hostname) || isProxyBypassed(origin, this.#options.getNoProxy());
  }

  /** Creates a pool that uses an HTTP proxy, except for hosts in the bypass list or the address map. */
  throughProxy(proxy: URL): Connections {
    return new ProxyBypassDispatcher({
      direct: this.direct(),
      openProxied: (trusted) => this.#createProxyAgent(proxy, trusted),
      getTrustedContext: this.#options.getTrustedContext,
      isBypassed: (origin) => this.bypassesProxy(origin),
    });
  }

  #createProxyAgent(proxy: URL, trusted: SecureContext): Connections {
    // The whole library would take long to load, also in each test.
    const { Pool, ProxyAgent } = createRequire(import.meta.url)('undici') as typeof Undici;
    const credentials = proxyCredentials(proxy);
    const tls = { rejectUnauthorized: true, timeout: connectTimeout };
    const toProxy = (origin: string | URL, options: object): Undici.Pool =>
      new Pool(origin, options).on('connectionError', (_origin, _targets, error) =>
        markProxyUnavailable(error),
      );
    const isProxy = (origin: string | URL): boolean => new URL(origin).href === proxy.href;
    return new ProxyAgent({
      uri: proxy.href,
      token: credentials && basicAuthorization(credentials),
      // Many proxies allow tunnels only to port 443.
      proxyTunnel: false,
      proxyTls: { ...tls, secureContext: this.#options.getTrustedContext(proxy.hostname) },
      requestTls: { ...tls, secureContext: trusted },
      // Otherwise a proxy that accepts connections and then says nothing would hold each request for minutes.
      clientFactory: (origin, options) =>
        toProxy(origin, { ...options, headersTimeout: tunnelTimeout }),
      factory: (origin, options) =>
        isProxy(origin) ? toProxy(origin, options) : new Pool(origin, options),
    });
  }
}

interface BypassRoutes {
  direct: Connections;
  /** Creates a pool whose servers must have a certificate from the given authorities. */
  openProxied: (trusted: SecureContext) => Connections;
  getTrustedContext: ConnectionsOptions['getTrustedContext'];
  isBypassed: (origin: URL) => boolean;
}

/** Chooses the route for each request, so that a redirect's target is tested again. */
class ProxyBypassDispatcher implements Connections {
  readonly #routes: BypassRoutes;
  readonly #proxied = new Map<SecureContext, Connections>();

  constructor(routes: BypassRoutes) {
    this.#routes = routes;
  }

  readonly dispatch: Connections['dispatch'] = (options, handler) => {
    const { direct, isBypassed } = this.#routes;
    const origin = new URL(options.origin ?? '');
    return (isBypassed(origin) ? direct : this.#proxiedTo(origin)).dispatch(options, handler);
  };

  async close(): Promise<void> {
    const all = [this.#routes.direct, ...this.#proxied.values()];
    await Promise.all(all.map((connections) => connections.close()));
  }

  #proxiedTo({ hostname }: URL): Connections {
    const trusted = this.#routes.getTrustedContext(hostname);
    const connections = this.#proxied.get(trusted) ?? this.#routes.openProxied(trusted);
    this.#proxied.set(trusted, connections);
    return connections;
  }
}

function basicAuthorization({
  username,
  password,
}: {
  username: string;
  password: string;
}): string {
  return `Basic ${Buffer.from(`${username}:${password}`).toString('base64')}`;
}

/** Closes a pool after a short delay, so that a request that has just started can still use it. */
export function closeSoon(connections: Connections | undefined): void {
  if (connections) setTimeout(() => void connections.close(), 1000).unref();
}
