import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { type RawData, type WebSocket, WebSocketServer } from 'ws';
import type { ClientTransport } from './browser-client.ts';
import { isFromOtherUser } from '#main/lib/system/peer-user.ts';
import { MAX_PIPE_FRAME_BYTES } from './pipe-frames.ts';
import { v2Methods } from './v2-protocol.ts';

interface Deps {
  allowedOrigins: readonly string[];
  /** Called for each connection. Returns what handles its messages. */
  onConnection: (transport: ClientTransport) => {
    onMessage: (data: RawData) => void;
    onClose: () => void;
  };
}

/** The browser ends the extension's connection, and the extension, after 30 idle seconds. */
const keepAliveMs = 20_000;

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
      const isExtension = deps.allowedOrigins.includes(origin) && hasLocalHost(request);
      // A page cannot choose its origin, but any program can.
      if (!isExtension || isFromOtherUser(request.socket)) {
        // The HTTP server does not look after a connection any more that asks for an upgrade.
        socket.on('error', () => {}).once('finish', () => socket.destroy());
        socket.end('HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n');
        return;
      }
      this.#sockets.handleUpgrade(request, socket, head, (client) => this.#accept(client));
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
    // "close" follows each error.
    socket.on('error', () => {});
    socket.on('close', () => {
      clearInterval(timer);
      onClose();
    });
  }
}

/** Defeats pages whose own name resolves to this computer. */
function hasLocalHost({ headers }: IncomingMessage): boolean {
  return /^(127\.0\.0\.1|localhost)(:\d+)?$/.test(headers.host ?? '');
}
