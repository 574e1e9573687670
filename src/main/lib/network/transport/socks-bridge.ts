import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import {
  createServer,
  type IncomingMessage,
  request,
  type Server,
  type ServerResponse,
} from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Duplex } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { isSameSecret } from '#platform/system/same-secret.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { bridgeFailureHeader } from './proxy-address.ts';
import { openSocksConnection, openSocksConnectionTo } from './socks-connection.ts';

export const bridgeHost = '127.0.0.1';
const username = 'bridge';
const challenge = 'Basic realm="bridge"';

/** A local HTTP proxy that forwards everything to a SOCKS proxy. */
export class SocksHttpBridge {
  /** Keeps the computer's other users out, who must not use the SOCKS proxy with this user's credentials. */
  readonly #password = randomBytes(24).toString('base64url');
  readonly #proxy: URL;
  readonly #log: CategoryLogger;
  readonly #server: Server;
  readonly #sockets = new Set<Duplex>();

  constructor({ proxy, log }: { proxy: URL; log: CategoryLogger }) {
    this.#proxy = proxy;
    this.#log = log;
    this.#server = createServer((incoming, outgoing) => void this.#forward(incoming, outgoing));
    this.#server.on('connection', (socket) => this.#track(socket));
    this.#server.on('connect', (incoming: IncomingMessage, client: Duplex, head: Buffer) => {
      if (this.#isAdmitted(incoming)) void this.#openTunnel(incoming.url ?? '', client, head);
      else refuse(client, `407 Unauthorized\r\nProxy-Authenticate: ${challenge}`);
    });
    this.#server.on('clientError', (_error, client) => refuse(client, '400 Bad Request'));
  }

  /** Starts listening. Returns the address, which has the credentials in it. */
  async start(): Promise<URL> {
    this.#server.listen(0, bridgeHost).unref();
    await once(this.#server, 'listening');
    const { port } = this.#server.address() as AddressInfo;
    return new URL(`http://${username}:${this.#password}@${bridgeHost}:${port}`);
  }

  stop(): void {
    this.#server.close();
    for (const socket of this.#sockets) socket.destroy();
  }

  #isAdmitted({ headers }: IncomingMessage): boolean {
    const credentials = Buffer.from(`${username}:${this.#password}`).toString('base64');
    return isSameSecret(`Basic ${credentials}`, headers['proxy-authorization'] ?? '');
  }

  async #forward(incoming: IncomingMessage, outgoing: ServerResponse): Promise<void> {
    if (!this.#isAdmitted(incoming)) {
      outgoing.writeHead(407, { 'Proxy-Authenticate': challenge, Connection: 'close' }).end();
      return;
    }
    const address = incoming.url ?? '';
    if (!/^https?:/i.test(address) || !URL.canParse(address)) {
      outgoing.writeHead(400, { Connection: 'close' }).end();
      return;
    }
    const target = new URL(address);
    const { 'proxy-authorization': _, 'proxy-connection': _old, ...headers } = incoming.headers;
    try {
      const upstream = this.#track(await openSocksConnectionTo(this.#proxy, target));
      outgoing.once('close', () => upstream.destroy());
      const forwarded = request({
        createConnection: () => upstream,
        method: incoming.method,
        path: `${target.pathname}${target.search}`,
        headers,
      });
      // Errors after the headers are reported by the response stream.
      forwarded.on('error', () => {});
      incoming.pipe(forwarded);
      const [answer] = (await once(forwarded, 'response')) as [IncomingMessage];
      outgoing.writeHead(answer.statusCode ?? 502, answer.statusMessage, answer.rawHeaders);
      await pipeline(answer, outgoing);
    } catch (error) {
      this.#log.warn('SOCKS HTTP bridge request failed', { error: errorMessage(error) });
      if (!outgoing.headersSent)
        outgoing.writeHead(502, { Connection: 'close', [bridgeFailureHeader]: '1' });
      outgoing.end();
    }
  }

  async #openTunnel(destination: string, client: Duplex, head: Buffer): Promise<void> {
    let upstream: Duplex;
    try {
      const { hostname, port } = new URL(`http://${destination}`);
      const host = hostname.replace(/^\[|\]$/g, '');
      upstream = this.#track(await openSocksConnection(this.#proxy, host, Number(port || 80)));
    } catch (error) {
      this.#log.warn('SOCKS HTTP bridge tunnel failed', { error: errorMessage(error) });
      refuse(client, '502 Bad Gateway');
      return;
    }
    client.write('HTTP/1.1 200 Connection Established\r\nProxy-Agent: NuvikWork\r\n\r\n');
    upstream.write(head);
    client.pipe(upstream).pipe(client);
    client.once('close', () => upstream.destroy());
    upstream.once('close', () => client.destroy());
  }

  #track<Connection extends Duplex>(socket: Connection): Connection {
    this.#sockets.add(socket);
    socket.on('error', () => {}).once('close', () => this.#sockets.delete(socket));
    return socket;
  }
}

function refuse(client: Duplex, status: string): void {
  if (client.writable) client.end(`HTTP/1.1 ${status}\r\nConnection: close\r\n\r\n`);
  else client.destroy();
}
