import { once } from 'node:events';
import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { type WebSocket, WebSocketServer } from 'ws';
import { type Call, HttpError } from './call.ts';

export interface SocketRoute {
  path: string;
  /** Called before the handshake is answered, and throws an `HttpError` to refuse it. Returns what serves the socket. */
  accept: (call: Pick<Call, 'url' | 'headers'>) => (socket: WebSocket) => void;
}

const farewellMs = 1000;

interface Options {
  maxFrameBytes: number;
  /** Tells the clients why their connection ends. */
  closeCode: number;
}

/** Accepts the WebSockets of all services. */
export class SocketRouter {
  readonly #routes: readonly SocketRoute[];
  readonly #server: WebSocketServer;
  readonly #closeCode: number;

  constructor(routes: readonly SocketRoute[], { maxFrameBytes, closeCode }: Options) {
    this.#routes = routes;
    this.#closeCode = closeCode;
    this.#server = new WebSocketServer({ noServer: true, maxPayload: maxFrameBytes });
  }

  upgrade(request: IncomingMessage, connection: Duplex, head: Buffer): void {
    connection.on('error', () => connection.destroy());
    const address = `https://${request.headers.host}${request.url}`;
    const url = URL.canParse(address) ? new URL(address) : undefined;
    const route = this.#routes.find(({ path }) => path === url?.pathname);
    if (!url || !route) return refuse(connection, 404);
    try {
      const serve = route.accept({ url, headers: request.headers });
      this.#server.handleUpgrade(request, connection, head, (socket) => {
        // Errors also close the socket.
        socket.on('error', () => {});
        serve(socket);
      });
    } catch (error) {
      if (!(error instanceof HttpError))
        console.error(`Local services: ${route.path} failed.`, error);
      refuse(connection, error instanceof HttpError ? (error.reply.status ?? 400) : 500);
    }
  }

  /** Cuts every connection without a farewell, as a lost network does. */
  cut(): void {
    for (const socket of this.#server.clients) socket.terminate();
  }

  /** Waits for the clients' answers, but not long. */
  async close(): Promise<void> {
    const clients = Array.from(this.#server.clients);
    const signal = AbortSignal.timeout(farewellMs);
    const closed = clients.map((socket) => {
      socket.close(this.#closeCode);
      return once(socket, 'close', { signal });
    });
    await Promise.allSettled(closed);
  }
}

function refuse(connection: Duplex, status: number): void {
  connection.end(`HTTP/1.1 ${status} Refused\r\nConnection: close\r\nContent-Length: 0\r\n\r\n`);
}

/** Pings a client from time to time while it may stay connected. One that does not answer is disconnected. */
export function pingClient(socket: WebSocket, intervalMs: number, mayStay: () => boolean): void {
  let isAlive = true;
  socket.on('pong', () => (isAlive = true));
  const timer = setInterval(() => {
    if (!isAlive) return socket.terminate();
    if (!mayStay()) return;
    isAlive = false;
    socket.ping();
  }, intervalMs);
  socket.on('close', () => clearInterval(timer));
}
