import { once } from 'node:events';
import { type IncomingMessage, request } from 'node:http';
import { request as requestSecurely } from 'node:https';
import { connect } from 'node:net';
import { connect as connectSecurely } from 'node:tls';
import { expect, onTestFinished, test } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { loadCertificates } from './certificates.ts';
import { listen, type ServerOptions } from './server.ts';

async function open(options: Partial<ServerOptions> = {}): Promise<number> {
  const certificates = await loadCertificates(temporaryDirectory(), ['page.test']);
  const handle: ServerOptions['handle'] = async (_request, response) => void response.end();
  const server = await listen({ certificates, preferredPort: 0, handle, ...options });
  onTestFinished(() => server.close());
  return server.port;
}

test('nobody keeps a connection without sending a request', async () => {
  const port = await open({ isPublic: true, headTimeoutMs: 50 });
  const half = 'GET / HTTP/1.1\r\nHost: localhost\r\n';
  const silent = connect(port, '127.0.0.1');
  const slow = connect(port, '127.0.0.1');
  slow.write(half);
  const secure = connectSecurely({ host: '127.0.0.1', port, rejectUnauthorized: false });
  secure.write(half);
  const closed = [silent, slow, secure].map((socket) => {
    socket.on('error', () => {}).resume();
    return new Promise((resolve) => socket.once('close', resolve));
  });
  expect(await Promise.all(closed)).toHaveLength(3);
});

test('a server that has closed is finished with every response', async () => {
  const certificates = await loadCertificates(temporaryDirectory(), ['page.test']);
  const closed: string[] = [];
  const handle: ServerOptions['handle'] = async ({ url = '' }, response) => {
    response.once('close', () => closed.push(url)).write('The first half');
  };
  const server = await listen({ certificates, preferredPort: 0, handle });
  const { port } = server;
  const { authority: ca, clientIdentity: key } = certificates;
  const options = { host: '127.0.0.1', port, servername: 'page.test', ca, cert: key, key };
  for (const send of [request, requestSecurely]) {
    const [response] = (await once(send(options).end(), 'response')) as [IncomingMessage];
    response.on('error', () => {}).resume();
  }
  await server.close();
  expect(closed).toHaveLength(2);
});

test('a website whose name resolves to this computer reads no page', async () => {
  const port = await open();
  const ask = async (host: string): Promise<number | undefined> => {
    const asked = request({ host: '127.0.0.1', port, headers: { host }, agent: false }).end();
    const [response] = (await once(asked, 'response')) as [IncomingMessage];
    return response.resume().statusCode;
  };
  expect(await ask(`evil.example:${port}`)).toBe(421);
  expect(await ask(`127.0.0.1:${port}`)).toBe(200);
  expect(await ask(`page.localhost:${port}`)).toBe(200);
});
