import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import { createServer as createTcpServer, type AddressInfo, type Socket } from 'node:net';
import type { Duplex } from 'node:stream';
import { errorCode } from '#shared/errors.ts';
import { isLoopbackHost } from '#shared/loopback-host.ts';
import type { Certificates } from './certificates.ts';

export interface ServerOptions {
  certificates: Certificates;
  /** Any free port is used if this one is taken. */
  preferredPort: number;
  handle: (request: IncomingMessage, response: ServerResponse, isSecure: boolean) => Promise<void>;
  /** Serves websites, which browsers open without a client certificate. */
  isPublic?: boolean;
  /** Answers the handshakes of WebSockets, which need TLS. */
  upgrade?: (request: IncomingMessage, connection: Duplex, head: Buffer) => Promise<void>;
  /** How long a stranger may take to send the head of a request. */
  headTimeoutMs?: number;
}

export interface RunningServer {
  port: number;
  /** Breaks off all requests. Resolves once their handlers know. */
  close: () => Promise<void>;
}

const tlsHandshake = 0x16;

/**
 * Opens one loopback port that speaks TLS to the application and plain HTTP to the user's browser, which does
 * not trust our certificate authority. The first byte tells them apart. Other users of this computer can reach
 * the port, so TLS requires the client certificate from the address map.
 */
export async function listen(options: ServerOptions): Promise<RunningServer> {
  const { certificate: cert, key, authority: ca } = options.certificates;
  const { isPublic = false, headTimeoutMs = 60_000 } = options;
  const identification = isPublic ? {} : { ca, requestCert: true, rejectUnauthorized: true };
  const limits = { headersTimeout: headTimeoutMs, connectionsCheckingInterval: headTimeoutMs / 2 };
  const secureOptions = { cert, key, ...identification, ...limits };
  const secure = createSecureServer(secureOptions, (request, response) => {
    void options.handle(request, response, true);
  });
  secure.on('upgrade', (request: IncomingMessage, connection: Duplex, head: Buffer) => {
    if (options.upgrade) void options.upgrade(request, connection, head);
    else connection.destroy();
  });
  const plain = createServer(limits, (request, response) => {
    // A website whose own name resolves to this computer could read the pages.
    if (isLoopbackHost((request.headers.host ?? '').replace(/:\d+$/, '')))
      void options.handle(request, response, false);
    else response.writeHead(421).end();
  });
  // Reading a long document can delay a request beyond the time-out, which would then close its connection.
  for (const server of [secure, plain]) server.keepAliveTimeout = 0;
  // Node enforces the other limits only once a server listens, and these get their connections from another one. The
  // application needs no limits.
  for (const server of isPublic ? [secure, plain] : [plain]) server.emit('listening');
  const sockets = new Set<Socket>();
  const track = (socket: Socket): void => {
    sockets.add(socket);
    socket.once('close', () => sockets.delete(socket));
  };
  secure.on('secureConnection', track);

  // Node's HTTP servers set this, too. Without it, the second of two small writes waits for up to 40 ms.
  const listener = createTcpServer({ noDelay: true }, (socket) => {
    track(socket);
    socket.on('error', () => socket.destroy());
    const abandon = (): void => void socket.destroy();
    socket.setTimeout(headTimeoutMs, abandon);
    socket.once('readable', () => {
      socket.setTimeout(0, abandon);
      const firstByte = socket.read(1) as Buffer | null;
      if (!firstByte) return;
      socket.unshift(firstByte);
      (firstByte[0] === tlsHandshake ? secure : plain).emit('connection', socket);
    });
  });

  const open = (port: number): Promise<void> =>
    new Promise((resolve, reject) => {
      listener.once('error', reject);
      listener.listen(port, '127.0.0.1', () => {
        listener.off('error', reject);
        resolve();
      });
    });
  await open(options.preferredPort).catch((error: unknown) => {
    // Windows reserves ranges of ports, which may change at each start of the computer.
    if (!['EADDRINUSE', 'EACCES'].includes(errorCode(error) ?? '')) throw error;
    return open(0);
  });

  return {
    port: (listener.address() as AddressInfo).port,
    async close() {
      const closed = Array.from(
        sockets,
        (socket) => new Promise((done) => socket.once('close', done)),
      );
      closed.push(new Promise((done) => listener.close(done)));
      for (const server of [secure, plain]) server.close();
      for (const socket of sockets) socket.destroy();
      await Promise.all(closed);
    },
  };
}
