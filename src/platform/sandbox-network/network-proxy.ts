import { randomBytes } from 'node:crypto';
import { once, setMaxListeners } from 'node:events';
import {
  createServer,
  type IncomingMessage,
  request,
  type RequestListener,
  type ServerResponse,
} from 'node:http';
import type { AddressInfo, Socket } from 'node:net';
import { addAbortSignal, type Duplex, pipeline } from 'node:stream';
import { isSameSecret } from '#platform/system/same-secret.ts';
import { errorMessage, hasErrorCode } from '#shared/errors.ts';
import { isLocalHost, normalizeHost } from './local-addresses.ts';
import type { Destination, OpenConnection } from './open-connection.ts';
import { proxyAuthorization } from './proxy-environment.ts';

export type HostVerdict = 'allowed' | 'blocked' | 'declined';

interface Deps {
  /** Decides on a host, which may take as long as the user needs. It is called once per host. */
  decide: (host: string, signal: AbortSignal) => Promise<HostVerdict>;
  open: OpenConnection;
  /** Returns what a client is told about a host that it may not reach. */
  explainRefusal: (host: string) => string;
  /** Answers the requests that are addressed to the proxy itself. By default, it refuses them. */
  serve?: RequestListener;
}

type Opened = { socket: Socket } | { status: number; text: string };

/** An HTTP proxy that serves one sandbox and lets it reach only the hosts that `decide` allows. */
export class NetworkProxy {
  readonly blockedTargets = new Set<string>();
  readonly declinedTargets = new Set<string>();
  readonly #deps: Deps;
  readonly #closed = new AbortController();
  readonly #verdicts = new Map<string, Promise<HostVerdict>>();
  // An upload may wait for the user's answer, so requests have no time limit.
  readonly #server = createServer({ requestTimeout: 0 });
  #password: string | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
    setMaxListeners(0, this.#closed.signal);
    this.#server.on('connection', (socket) => this.#adopt(socket));
    this.#server.on('request', (incoming, response) => {
      if (deps.serve && incoming.url?.startsWith('/')) return deps.serve(incoming, response);
      this.#forward(incoming, response).catch(() => response.destroy());
    });
    this.#server.on(
      'connect',
      (incoming, client, head) => void this.#tunnel(incoming, client, head),
    );
  }

  /** Listens on a Unix socket or, without a path, on a loopback port that needs a password. */
  async listen(
    socketPath?: string,
  ): Promise<{ socketPath: string } | { port: number; password: string }> {
    if (socketPath !== undefined) {
      await once(this.#server.listen(socketPath), 'listening');
      return { socketPath };
    }
    const password = randomBytes(24).toString('base64url');
    this.#password = password;
    await once(this.#server.listen(0, '127.0.0.1'), 'listening');
    return { port: (this.#server.address() as AddressInfo).port, password };
  }

  /** Has the owner asked again about hosts that it has decided on. */
  forgetVerdicts(): void {
    this.#verdicts.clear();
  }

  /** Ends all connections and withdraws open questions. */
  close(): void {
    this.#closed.abort();
    this.#server.close();
  }

  async #tunnel(incoming: IncomingMessage, client: Duplex, head: Buffer): Promise<void> {
    const opened = await this.#open(`http://${incoming.url}`, incoming);
    if (!('socket' in opened)) {
      const headers = Object.entries(refusalHeaders(opened)).map((header) => header.join(': '));
      const head = [`HTTP/1.1 ${opened.status} Refused`, ...headers].join('\r\n');
      client.end(`${head}\r\n\r\n${opened.text}\n`);
      return;
    }
    client.write('HTTP/1.1 200 Connection Established\r\n\r\n');
    opened.socket.write(head);
    pipeline(client, opened.socket, client, () => opened.socket.destroy());
  }

  async #forward(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    const opened = await this.#open(incoming.url ?? '', incoming);
    if (!('socket' in opened)) {
      response.writeHead(opened.status, refusalHeaders(opened)).end(`${opened.text}\n`);
      return;
    }
    const url = new URL(incoming.url!);
    const headers = Object.entries(incoming.headers).filter(([name]) => !name.startsWith('proxy-'));
    const outgoing = request({
      createConnection: () => opened.socket,
      method: incoming.method,
      path: url.pathname + url.search,
      // The host header must name the allowed host, or it would select another site on the same server.
      headers: { ...Object.fromEntries(headers), host: url.host, connection: 'close' },
    });
    outgoing.on('error', () => response.destroy());
    incoming.pipe(outgoing);
    const [answer] = (await once(outgoing, 'response')) as [IncomingMessage];
    response.writeHead(answer.statusCode!, answer.rawHeaders);
    pipeline(answer, response, () => opened.socket.destroy());
  }

  async #open(address: string, { headers }: IncomingMessage): Promise<Opened> {
    if (!this.#isAdmitted(headers['proxy-authorization'])) {
      return { status: 407, text: 'The proxy serves only the command that it was started for.' };
    }
    const destination = parseDestination(address);
    if (!destination) return { status: 400, text: 'The proxy needs an absolute http address.' };
    const { host } = destination;
    try {
      const verdict = await this.#decide(host);
      if (verdict !== 'allowed') return this.#refuse(host, verdict);
      const socket = await this.#deps.open(destination, this.#closed.signal);
      this.#adopt(socket);
      return { socket };
    } catch (error) {
      if (hasErrorCode(error, 'SANDBOX_LOCAL_ADDRESS')) return this.#refuse(host, 'blocked');
      return { status: 502, text: `Failed to connect to ${host}: ${errorMessage(error)}` };
    }
  }

  #isAdmitted(credentials = ''): boolean {
    const password = this.#password;
    if (password === undefined) return true;
    return isSameSecret(proxyAuthorization(password), credentials);
  }

  async #decide(host: string): Promise<HostVerdict> {
    if (isLocalHost(host)) return 'blocked';
    const verdict = this.#verdicts.get(host) ?? this.#deps.decide(host, this.#closed.signal);
    this.#verdicts.set(host, verdict);
    return verdict;
  }

  #refuse(host: string, verdict: HostVerdict): Opened {
    this.blockedTargets.add(host);
    if (verdict === 'declined') this.declinedTargets.add(host);
    return { status: 403, text: this.#deps.explainRefusal(host) };
  }

  #adopt(socket: Socket): void {
    // The command sees a broken connection itself, and reports it.
    addAbortSignal(this.#closed.signal, socket).on('error', () => {});
  }
}

function refusalHeaders({ status }: { status: number }): Record<string, string> {
  // Some programs send the credentials of the proxy's address only when they are asked for them.
  const challenge = status === 407 && { 'proxy-authenticate': 'Basic realm="sandbox"' };
  return { connection: 'close', ...challenge };
}

/** The URL parser also turns the decimal, octal and hexadecimal forms of an address into the usual one. */
function parseDestination(address: string): Destination | undefined {
  if (!address.startsWith('http://') || !URL.canParse(address)) return undefined;
  const { hostname, port } = new URL(address);
  const host = normalizeHost(hostname);
  return host ? { host, port: Number(port || 80) } : undefined;
}
