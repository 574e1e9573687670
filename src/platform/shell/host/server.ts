import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { createServer as createSocketServer, type AddressInfo, type Server } from 'node:net';
import type { Duplex } from 'node:stream';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

/** Handles the requests for one host name. */
export interface Site {
  respond(request: IncomingMessage, response: ServerResponse): void | Promise<void>;
  upgrade?(request: IncomingMessage, socket: Duplex, head: Buffer): void;
}

/**
 * Listens on the loopback interface and routes requests by host name. Unknown names are refused, which prevents
 * DNS rebinding.
 */
export class ShellServer {
  readonly #http = createServer((request, response) => void this.#respond(request, response));
  /** Browsers try IPv6 first, so hold the same port there before another program can. */
  readonly #second = createSocketServer((socket) => this.#http.emit('connection', socket));
  readonly #findSite: (host: string) => Site | undefined;
  readonly #log: CategoryLogger;

  constructor(parts: { findSite: (host: string) => Site | undefined; log: CategoryLogger }) {
    this.#findSite = parts.findSite;
    this.#log = parts.log;
    this.#http.on('upgrade', (request: IncomingMessage, socket: Duplex, head: Buffer) => {
      socket.on('error', () => socket.destroy());
      const site = this.#siteOf(request);
      if (site?.upgrade) site.upgrade(request, socket, head);
      else refuseUpgrade(socket);
    });
  }

  get port(): number {
    return (this.#http.address() as AddressInfo).port;
  }

  /** Listens on the wanted port if it is free, else on any other. */
  async listen(wanted: number): Promise<void> {
    try {
      await listen(this.#http, wanted, '127.0.0.1');
      await listen(this.#second, this.port, '::1');
    } catch (error) {
      if (errorCode(error) === 'EADDRNOTAVAIL' || errorCode(error) === 'EAFNOSUPPORT') return;
      if (errorCode(error) !== 'EADDRINUSE' && errorCode(error) !== 'EACCES') throw error;
      this.#http.close();
      await this.listen(0);
    }
  }

  close(): void {
    this.#http.close();
    this.#http.closeAllConnections();
    this.#second.close();
  }

  #siteOf(request: IncomingMessage): Site | undefined {
    const [name, port] = (request.headers.host ?? '').split(':');
    // Our own browser addresses port 80, so it sends no port.
    if (!name || (port !== undefined && port !== String(this.port))) return undefined;
    return this.#findSite(name.toLowerCase());
  }

  async #respond(request: IncomingMessage, response: ServerResponse): Promise<void> {
    try {
      const site = this.#siteOf(request);
      if (site) await site.respond(request, response);
      else response.writeHead(421).end();
    } catch (error) {
      this.#log.error('A page request failed', { path: request.url, error: errorMessage(error) });
      if (response.headersSent) response.destroy();
      else response.writeHead(500).end();
    }
  }
}

export function refuseUpgrade(socket: Duplex): void {
  socket.end('HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n');
}

function listen(server: Server, port: number, host: string): Promise<void> {
  return new Promise((resolve, reject) => {
    server.once('error', reject);
    server.listen({ port, host, exclusive: true }, () => {
      server.off('error', reject);
      resolve();
    });
  });
}
