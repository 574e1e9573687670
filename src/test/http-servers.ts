import { createHash, X509Certificate } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, request, type RequestListener } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import { type AddressInfo, connect, createServer as createTcpServer, type Server } from 'node:net';
import { loadCertificates } from '#services/local-backend/core/certificates.ts';
import { whenFinished } from '#test/finish.ts';
import { temporaryDirectory } from '#test/temporary.ts';

/** Listens until the test ends and returns the port. */
export async function listen(server: Server, port = 0, host = '127.0.0.1'): Promise<number> {
  const sockets = new Set<{ destroy: () => void }>();
  server.on('connection', (socket) => sockets.add(socket));
  whenFinished(async () => {
    for (const socket of sockets) socket.destroy();
    if (server.listening) await new Promise((resolve) => server.close(resolve));
  });
  server.listen(port, host);
  await once(server, 'listening');
  return (server.address() as AddressInfo).port;
}

export function startServer(answer: RequestListener): Promise<number> {
  return listen(createServer(answer));
}

/**
 * Starts a TLS server for the hosts, signed by a new certificate authority. Clients that present the client
 * identity are `authorized`.
 */
export async function startSecureServer(
  hosts: string[],
  answer: RequestListener,
): Promise<{ port: number; authority: string; clientIdentity: string }> {
  const { certificate, key, authority, clientIdentity } = await loadCertificates(
    temporaryDirectory(),
    hosts,
  );
  const identification = { ca: authority, requestCert: true, rejectUnauthorized: false };
  const server = createSecureServer({ cert: certificate, key, ...identification }, answer);
  return { port: await listen(server), authority, clientIdentity };
}

/** Starts websites that the browser of `TestGuests` opens over https by these names, on the standard port. */
export async function startWebsites(hosts: string[], answer: RequestListener) {
  const { certificate, key } = await loadCertificates(temporaryDirectory(), hosts);
  const port = await listen(createSecureServer({ cert: certificate, key }, answer));
  const publicKey = new X509Certificate(certificate).publicKey;
  return {
    port,
    findPort: (host: string) => (hosts.includes(host) ? port : undefined),
    keyDigest: createHash('sha256')
      .update(publicKey.export({ type: 'spki', format: 'der' }))
      .digest('base64'),
  };
}

/** Returns a port on which nothing listens. */
export async function closedPort(): Promise<number> {
  const server = createTcpServer();
  const port = await listen(server);
  await new Promise((resolve) => server.close(resolve));
  return port;
}

export interface RecordingProxy {
  url: string;
  /** The requests that the proxy received, such as "CONNECT host:443" or "GET http://host/path". */
  seen: string[];
  authorizations: (string | undefined)[];
}

/** Starts an HTTP proxy that resolves every host name to this machine. */
export async function startProxy(ports: Record<string, number> = {}): Promise<RecordingProxy> {
  const seen: string[] = [];
  const authorizations: (string | undefined)[] = [];
  const record = ({ method, url, headers }: IncomingMessage): URL => {
    seen.push(`${method} ${url}`);
    authorizations.push(headers['proxy-authorization']);
    return new URL(method === 'CONNECT' ? `http://${url}` : (url ?? ''));
  };
  const server = createServer((incoming, outgoing) => {
    const { host, hostname, port, pathname, search } = record(incoming);
    const path = pathname + search;
    const options = { host: '127.0.0.1', port: ports[hostname] ?? port, path };
    const { method } = incoming;
    const forwarded = request({ ...options, method, headers: { host } }, (answer) => {
      outgoing.writeHead(answer.statusCode ?? 502, answer.headers);
      answer.pipe(outgoing);
    });
    incoming.pipe(forwarded);
  });
  server.on('connect', (incoming, client) => {
    const { hostname, port } = record(incoming);
    const target = connect(ports[hostname] ?? Number(port || 80), '127.0.0.1', () => {
      client.write('HTTP/1.1 200 OK\r\n\r\n');
      target.pipe(client).pipe(target);
    });
    target.on('error', () => client.destroy());
    client.on('error', () => target.destroy());
  });
  return { url: `http://127.0.0.1:${await listen(server)}`, seen, authorizations };
}
