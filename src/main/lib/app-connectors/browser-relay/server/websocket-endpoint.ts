import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Duplex } from 'node:stream';
import { type RawData, type WebSocket, WebSocketServer } from 'ws';
import { isSameSecret } from '#platform/system/same-secret.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { parseJson } from '#shared/json.ts';
import type { ClientTransport } from './browser-client.ts';
import { MAX_PIPE_FRAME_BYTES } from './pipe-frames.ts';
import { createProof } from './relay-handshake.ts';
import { proofSchema, v2Methods } from './v2-protocol.ts';

interface Deps {
  allowedOrigins: readonly string[];
  /** Returns the key that only the installed extension can read. Without it, nobody is let in. */
  readKey: () => Promise<string | undefined>;
  /** Returns which copy of the extension is installed. */
  describeDeployment: () => Record<string, unknown>;
  /** Called for each extension that has proved to know the key. Returns what handles its messages. */
  onConnection: (transport: ClientTransport) => {
    onMessage: (data: RawData) => void;
    onClose: () => void;
  };
}

/** The browser ends the extension's connection, and the extension, after 30 idle seconds. */
const keepAliveMs = 20_000;
const proofTimeoutMs = 10_000;
const maxUnprovenBytes = 64 * 1024;

/** Serves extensions on a port that only this computer reaches. */
export class WebSocketEndpoint {
  readonly #deps: Deps;
  readonly #http: Server;
  readonly #sockets = new WebSocketServer({ noServer: true, maxPayload: MAX_PIPE_FRAME_BYTES });

  constructor(deps: Deps) {
    this.#deps = deps;
    // The extension asks whether the application runs before it tries to connect.
    this.#http = createServer((request, response) =>
      response.writeHead(hasLocalHost(request) ? 204 : 403).end(),
    );
    this.#http.on('upgrade', (request, socket, head) => {
      const { origin = '' } = request.headers;
      if (!deps.allowedOrigins.includes(origin) || !hasLocalHost(request)) {
        // The HTTP server does not look after a connection any more that asks for an upgrade.
        socket.on('error', () => {}).once('finish', () => socket.destroy());
        socket.end('HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n');
        return;
      }
      this.#sockets.handleUpgrade(request, socket, head, (client) => {
        // "close" follows each error.
        client.on('error', () => {});
        const [, query] = (request.url ?? '').split('?');
        const nonce = new URLSearchParams(query).get('nonce') ?? '';
        void this.#admit(client, nonce, limitInput(socket));
      });
    });
  }

  get port(): number {
    return (this.#http.address() as AddressInfo).port;
  }

  async start(port: number): Promise<void> {
    this.#http.listen(port, '127.0.0.1');
    await once(this.#http, 'listening');
  }

  async stop(): Promise<void> {
    const closed = once(this.#http, 'close');
    this.#http.close();
    this.#http.closeAllConnections();
    for (const client of this.#sockets.clients) client.terminate();
    await closed;
    this.#sockets.close();
  }

  /** A page cannot choose its origin, but any program can. So both sides prove that they know the key. */
  async #admit(socket: WebSocket, extensionNonce: string, endLimit: Dispose): Promise<void> {
    const timer = setTimeout(() => socket.terminate(), proofTimeoutMs).unref();
    socket.once('close', () => clearTimeout(timer));
    if (extensionNonce === '') {
      // The browser still runs version 1.0.0, which knows no proof. It loads its new files when it hears of them.
      const params = this.#deps.describeDeployment();
      socket.send(JSON.stringify({ method: v2Methods.APP_INFO, params }));
      return socket.close();
    }
    const relayNonce = randomBytes(32).toString('hex');
    const connection = { port: this.port, extensionNonce, relayNonce };
    const key = await this.#deps.readKey().catch(() => undefined);
    if (key === undefined) return socket.terminate();
    socket.once('message', (data: Buffer) => {
      clearTimeout(timer);
      const { params } = proofSchema.safeParse(parseJson(data.toString())).data ?? {};
      const expected = createProof(key, 'extension', connection);
      if (!isSameSecret(expected, params?.proof ?? '')) return socket.terminate();
      endLimit();
      this.#accept(socket);
    });
    const params = { nonce: relayNonce, proof: createProof(key, 'relay', connection) };
    socket.send(JSON.stringify({ method: v2Methods.PROVE, params }));
  }

  #accept(socket: WebSocket): void {
    const { onMessage, onClose } = this.#deps.onConnection({
      kind: 'websocket',
      get isOpen() {
        return socket.readyState === socket.OPEN;
      },
      send: (text) => socket.send(text),
      close: (reason) => socket.close(1001, reason),
    });
    const ping = JSON.stringify({ method: v2Methods.PING });
    const timer = setInterval(() => socket.send(ping), keepAliveMs).unref();
    socket.on('message', onMessage);
    socket.on('close', () => {
      clearInterval(timer);
      onClose();
    });
  }
}

/** Cuts the connection of a program that sends much before its proof, which would fill the memory. */
function limitInput(connection: Duplex): Dispose {
  let received = 0;
  const count = ({ length }: Buffer): void => {
    received += length;
    if (received > maxUnprovenBytes) connection.destroy();
  };
  connection.on('data', count);
  return () => void connection.off('data', count);
}

/** Defeats pages whose own name resolves to this computer. */
function hasLocalHost({ headers }: IncomingMessage): boolean {
  return /^(127\.0\.0\.1|localhost)(:\d+)?$/.test(headers.host ?? '');
}
