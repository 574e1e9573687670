import { randomBytes } from 'node:crypto';
import { lookup as lookupName } from 'node:dns/promises';
import { once } from 'node:events';
import { createServer, type IncomingMessage, request, type ServerResponse } from 'node:http';
import {
  type AddressInfo,
  BlockList,
  connect,
  isIP,
  type LookupFunction,
  type Socket,
} from 'node:net';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { isSameSecret } from '#platform/system/same-secret.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { CodedError, errorCode, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  basic,
  connected,
  credentialsOf,
  hostKey,
  openProxy,
  openProxyTunnel,
  portOf,
} from './connections.ts';
import { isHiddenCrossSiteRequest, readTunnelStart } from './cross-site.ts';

export type GuestProxyRoute = (url: URL) => string | undefined;

interface Deps {
  /** Returns the proxy for a URL, with its credentials, or undefined for a direct connection. */
  route: GuestProxyRoute;
  /** Says whether a loopback port belongs to the application. */
  isProtected: (port: number) => boolean;
  /** Says whether a hosted service runs on a loopback port, as in development. */
  isServicePort: (port: number) => boolean;
  /** Returns the loopback port of a hosted website, as in development. */
  findSitePort?: (host: string) => number | undefined;
  resolveName?: typeof lookupName;
  log: CategoryLogger;
}

/** This machine and its link-local neighbours, which include the metadata services of cloud machines. */
const forbidden = new BlockList();
forbidden.addSubnet('127.0.0.0', 8);
forbidden.addSubnet('0.0.0.0', 8);
forbidden.addSubnet('169.254.0.0', 16);
forbidden.addAddress('::1', 'ipv6');
forbidden.addAddress('::', 'ipv6');
forbidden.addSubnet('fe80::', 10, 'ipv6');

const hopHeaders = ['proxy-authorization', 'proxy-connection'];

/**
 * The only way of the guests to the network: a proxy on loopback that resolves the names itself, and connects to the
 * addresses that it has checked. So neither a name nor a redirect leads a site to the servers of this machine.
 */
export class NetworkGate {
  readonly username = 'guest';
  /** Keeps the machine's other users out. */
  readonly password = randomBytes(24).toString('base64url');
  readonly #deps: Deps;
  readonly #server = createServer((incoming, outgoing) => void this.#forward(incoming, outgoing));
  readonly #sockets = new Set<Socket>();
  readonly #served = new Map<string, (request: Request) => Promise<Response>>();
  readonly #secretHosts = new Set<string>();
  /** The servers of this machine that the user has opened, as "host:port". */
  readonly #opened = new Set<string>();
  readonly #failures = new Map<string, string>();

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#server.on('connection', (socket) => this.#track(socket));
    this.#server.on('connect', (incoming: IncomingMessage, client: Socket, head: Buffer) => {
      void this.#tunnel(incoming, client, head);
    });
    this.#server.on('clientError', (_error, client) => client.destroy());
  }

  /** Zero while the gate is closed. */
  get port(): number {
    return (this.#server.address() as AddressInfo | null)?.port ?? 0;
  }

  async start(): Promise<void> {
    this.#server.listen(0, '127.0.0.1').unref();
    await once(this.#server, 'listening');
  }

  stop(): void {
    this.#server.close();
    for (const socket of this.#sockets) socket.destroy();
  }

  /**
   * Lets the guests open one server of this machine. Other names never lead to it, whatever they resolve to, and pages of
   * other sites can only link to it.
   */
  allowLoopback(url: URL): void {
    if (isForbidden(url.hostname)) this.#opened.add(hostKey(url));
  }

  serve(
    host: string,
    answer: (request: Request) => Promise<Response>,
    { isSecret = false } = {},
  ): Dispose {
    this.#served.set(host, answer);
    if (isSecret) this.#secretHosts.add(host);
    return () => {
      if (this.#served.get(host) !== answer) return;
      this.#served.delete(host);
      this.#secretHosts.delete(host);
    };
  }

  /** Returns the browser's name for the last failure to reach the URL's host. The browser itself sees only a proxy's. */
  failureOf(url: string): string | undefined {
    return URL.canParse(url) ? this.#failures.get(hostKey(new URL(url))) : undefined;
  }

  async #forward(incoming: IncomingMessage, outgoing: ServerResponse): Promise<void> {
    if (!this.#isGuest(incoming)) {
      outgoing.writeHead(407, { 'proxy-authenticate': 'Basic realm="guests"' }).end();
      return;
    }
    const url = URL.parse(incoming.url ?? '');
    try {
      if (url?.protocol !== 'http:') throw new CodedError('ADDRESS_REFUSED');
      const serve = this.#served.get(url.hostname);
      const isPrivate = serve
        ? !this.#secretHosts.has(url.hostname)
        : this.#opened.has(hostKey(url));
      if (isPrivate && isHiddenCrossSiteRequest(incoming.headers)) {
        throw new CodedError('ADDRESS_REFUSED');
      }
      if (serve) await answerWith(serve, url, incoming, outgoing);
      else await this.#forwardTo(url, incoming, outgoing);
    } catch (error) {
      if (url) this.#noteFailure(url, error);
      // An empty answer makes the browser show a failure. A status would look like the site's own page.
      outgoing.destroy();
    }
  }

  async #forwardTo(url: URL, incoming: IncomingMessage, outgoing: ServerResponse): Promise<void> {
    const proxy = this.#proxyFor(url);
    const upstream = this.#track(await (proxy ? openProxy(proxy) : this.#connect(url)));
    outgoing.once('close', () => upstream.destroy());
    const headers = Object.fromEntries(
      Object.entries(incoming.headers).filter(([name]) => !hopHeaders.includes(name)),
    );
    if (proxy?.username) headers['proxy-authorization'] = credentialsOf(proxy);
    const forwarded = request({
      createConnection: () => upstream,
      method: incoming.method,
      path: proxy ? url.href : `${url.pathname}${url.search}`,
      headers: { ...headers, connection: 'close' },
    });
    // Errors after the headers are reported by the response stream.
    forwarded.on('error', () => {});
    incoming.pipe(forwarded);
    const [answer] = (await once(forwarded, 'response')) as [IncomingMessage];
    this.#failures.delete(hostKey(url));
    outgoing.writeHead(answer.statusCode ?? 502, answer.statusMessage, answer.rawHeaders);
    await pipeline(answer, outgoing);
  }

  async #tunnel(incoming: IncomingMessage, client: Socket, head: Buffer): Promise<void> {
    if (!this.#isGuest(incoming)) {
      client.end(
        'HTTP/1.1 407 Proxy Authentication Required\r\nProxy-Authenticate: Basic realm="guests"\r\nContent-Length: 0\r\n\r\n',
      );
      return;
    }
    const url = URL.parse(`https://${incoming.url}`);
    try {
      if (!url) throw new CodedError('ADDRESS_REFUSED');
      const proxy = this.#proxyFor(url);
      const upstream = this.#track(
        await (proxy ? openProxyTunnel(proxy, url) : this.#connect(url)),
      );
      this.#failures.delete(hostKey(url));
      client.write('HTTP/1.1 200 Connection Established\r\n\r\n');
      client.once('close', () => upstream.destroy());
      upstream.once('close', () => client.destroy());
      const isOpened = this.#opened.has(hostKey(url));
      upstream.write(isOpened ? await readTunnelStart(client, head, url.hostname) : head);
      client.pipe(upstream).pipe(client);
    } catch (error) {
      if (url) this.#noteFailure(url, error);
      client.end('HTTP/1.1 502 Bad Gateway\r\nContent-Length: 0\r\n\r\n');
    }
  }

  #isGuest({ headers }: IncomingMessage): boolean {
    const expected = basic(this.username, this.password);
    return isSameSecret(expected, headers['proxy-authorization'] ?? '');
  }

  /** Another proxy resolves names by itself, so the application's ports are refused under every name. */
  #proxyFor(url: URL): URL | undefined {
    if (this.#opened.has(hostKey(url)) || isForbidden(url.hostname)) return undefined;
    if (this.#findSitePort(url)) return undefined;
    const proxy = this.#deps.route(url);
    const port = portOf(url);
    const isOurs = this.#deps.isProtected(port) || this.#deps.isServicePort(port);
    if (proxy && isOurs) throw new CodedError('ADDRESS_REFUSED');
    return proxy ? new URL(proxy) : undefined;
  }

  async #connect(url: URL): Promise<Socket> {
    const sitePort = this.#findSitePort(url);
    if (sitePort) {
      const site = connect({ host: '127.0.0.1', port: sitePort });
      await connected(site);
      return site;
    }
    const port = portOf(url);
    const host = url.hostname.replace(/^\[|\]$/g, '');
    const mayBeLocal = this.#opened.has(hostKey(url)) && !this.#deps.isProtected(port);
    if (!mayBeLocal && isForbidden(host)) throw new CodedError('ADDRESS_REFUSED');
    const { resolveName = lookupName } = this.#deps;
    const lookup = mayBeLocal ? undefined : lookupPublic(resolveName);
    // Browsers find this machine under each such name, but not every system's resolver does.
    const target = host.endsWith('.localhost') ? 'localhost' : host;
    const socket = connect({ host: target, port, lookup, autoSelectFamily: true });
    await connected(socket);
    return socket;
  }

  #findSitePort(url: URL): number | undefined {
    const isSite = url.protocol === 'https:' && portOf(url) === 443;
    return isSite ? this.#deps.findSitePort?.(url.hostname) : undefined;
  }

  #track(socket: Socket): Socket {
    this.#sockets.add(socket);
    return socket.on('error', () => {}).once('close', () => this.#sockets.delete(socket));
  }

  #noteFailure(url: URL, error: unknown): void {
    const name = failureNames[errorCode(error) ?? ''] ?? 'ERR_CONNECTION_FAILED';
    this.#failures.delete(hostKey(url));
    this.#failures.set(hostKey(url), name);
    const [oldest] = this.#failures.keys();
    if (this.#failures.size > 100 && oldest) this.#failures.delete(oldest);
    this.#deps.log.debug('A guest could not reach a site', { name, error: errorMessage(error) });
  }
}

const failureNames: Record<string, string | undefined> = {
  ADDRESS_REFUSED: 'ERR_BLOCKED_BY_CLIENT',
  ECONNREFUSED: 'ERR_CONNECTION_REFUSED',
  ECONNRESET: 'ERR_CONNECTION_RESET',
  EHOSTUNREACH: 'ERR_ADDRESS_UNREACHABLE',
  ENETUNREACH: 'ERR_INTERNET_DISCONNECTED',
  ENOTFOUND: 'ERR_NAME_NOT_RESOLVED',
  EAI_AGAIN: 'ERR_NAME_NOT_RESOLVED',
  ETIMEDOUT: 'ERR_TIMED_OUT',
  PROXY_REFUSED: 'ERR_TUNNEL_CONNECTION_FAILED',
};

function isForbidden(host: string): boolean {
  const name = host
    .replace(/^\[|\]$/g, '')
    .replace(/\.$/, '')
    .toLowerCase();
  const family = isIP(name);
  if (family === 0) return name === 'localhost' || name.endsWith('.localhost');
  return forbidden.check(name, family === 6 ? 'ipv6' : 'ipv4');
}

/** Resolves names without the addresses that no site may reach. */
function lookupPublic(resolveName: typeof lookupName): LookupFunction {
  return (name, options, callback) => {
    resolveName(name, { ...options, all: true }).then(
      (found) => {
        const allowed = found.filter(({ address }) => !isForbidden(address));
        if (allowed.length === 0) callback(new CodedError('ADDRESS_REFUSED'), '');
        else if (options.all) callback(null, allowed);
        else callback(null, allowed[0]!.address, allowed[0]!.family);
      },
      (error: NodeJS.ErrnoException) => callback(error, ''),
    );
  };
}

async function answerWith(
  serve: (request: Request) => Promise<Response>,
  url: URL,
  incoming: IncomingMessage,
  outgoing: ServerResponse,
): Promise<void> {
  const aborted = new AbortController();
  outgoing.once('close', () => aborted.abort());
  const headers = Object.entries(incoming.headers).flatMap(([name, value]) =>
    value === undefined || hopHeaders.includes(name)
      ? []
      : [[name, String(value)] as [string, string]],
  );
  const hasBody = incoming.method !== 'GET' && incoming.method !== 'HEAD';
  const answer = await serve(
    new Request(url, {
      method: incoming.method,
      headers,
      signal: aborted.signal,
      ...(hasBody && { body: Readable.toWeb(incoming) as ReadableStream, duplex: 'half' }),
    } as RequestInit),
  );
  outgoing.writeHead(answer.status, Object.fromEntries(answer.headers));
  if (answer.body) await pipeline(Readable.fromWeb(answer.body as never), outgoing);
  else outgoing.end();
}
