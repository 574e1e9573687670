import { once } from 'node:events';
import { type IncomingMessage, request } from 'node:http';
import type { Socket } from 'node:net';
import { text } from 'node:stream/consumers';
import { expect, it, onTestFinished } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { startProxy, startServer } from '#test/http-servers.ts';
import { NetworkGate } from './network-gate.ts';

type Deps = ConstructorParameters<typeof NetworkGate>[0];

async function startGate(deps: Partial<Deps> = {}) {
  const gate = new NetworkGate({
    route: () => undefined,
    isProtected: () => false,
    isServicePort: () => false,
    // The attacker's name server answers with our address.
    resolveName: (async () => [
      { address: '127.0.0.1', family: 4 },
    ]) as unknown as Deps['resolveName'],
    log: silentLogger,
    ...deps,
  });
  await gate.start();
  onTestFinished(() => gate.stop());
  return gate;
}

async function ask(
  gate: NetworkGate,
  url: string,
  password = gate.password,
  headers: Record<string, string> = {},
): Promise<string> {
  const authorization = Buffer.from(`${gate.username}:${password}`).toString('base64');
  const asked = request({
    port: gate.port,
    path: url,
    headers: {
      'proxy-authorization': `Basic ${authorization}`,
      host: new URL(url).host,
      ...headers,
    },
  });
  asked.end();
  try {
    const [answer] = (await once(asked, 'response')) as [IncomingMessage];
    return `${answer.statusCode} ${await text(answer)}`;
  } catch {
    return 'refused';
  }
}

it('never lets a name lead to this machine', async () => {
  let requests = 0;
  const port = await startServer((_request, response) => response.end(`Hello ${++requests}`));
  const gate = await startGate();
  const attacker = `http://rebound.example:${port}/`;
  expect(await ask(gate, attacker)).toBe('refused');
  expect(gate.failureOf(attacker)).toBe('ERR_BLOCKED_BY_CLIENT');
  const server = `http://localhost:${port}/`;
  expect(await ask(gate, server)).toBe('refused');

  // The user opens a server of this machine. That opens no other way to it.
  gate.allowLoopback(new URL(attacker));
  gate.allowLoopback(new URL(server));
  expect(await ask(gate, attacker)).toBe('refused');
  expect(await ask(gate, server)).toBe('200 Hello 1');
  expect(await ask(gate, server, 'guessed')).toBe('407 ');
  expect(requests).toBe(1);
});

it('keeps other sites away from a server of this machine that the user has opened', async () => {
  const port = await startServer((_request, response) => response.end('Hello'));
  const gate = await startGate();
  const server = `http://localhost:${port}/`;
  gate.allowLoopback(new URL(server));
  const send = (site: string, headers = {}): Promise<string> =>
    ask(gate, server, gate.password, { 'sec-fetch-site': site, ...headers });
  expect(await send('same-origin')).toBe('200 Hello');
  expect(await send('cross-site')).toBe('refused');
  expect(await send('cross-site', { 'sec-fetch-dest': 'iframe' })).toBe('refused');
  const link = { 'sec-fetch-dest': 'document' };
  expect(await send('cross-site', link)).toBe('200 Hello');
  expect(await send('cross-site', { ...link, 'sec-purpose': 'prefetch;prerender' })).toBe(
    'refused',
  );

  const openSocket = async (origin: string): Promise<string> => {
    const authorization = `Basic ${btoa(`${gate.username}:${gate.password}`)}`;
    const asked = request({
      port: gate.port,
      method: 'CONNECT',
      path: `localhost:${port}`,
      headers: { 'proxy-authorization': authorization },
    }).end();
    const [, socket] = (await once(asked, 'connect')) as [IncomingMessage, Socket];
    // The origin may come late, behind a long address.
    socket.write(`GET /?${'x'.repeat(5000)} HTTP/1.1\r\nHost: localhost\r\n`);
    socket.write(`Connection: close\r\nOrigin: ${origin}\r\n\r\n`);
    return (await text(socket)).split('\r\n')[0]!;
  };
  expect(await openSocket(`http://localhost:${port}`)).toBe('HTTP/1.1 200 OK');
  expect(await openSocket('https://hostile.example')).toBe('HTTP/1.1 502 Bad Gateway');
});

it('goes through the user’s proxy, but not to our own ports', async () => {
  const port = await startServer((_request, response) => response.end('Hello'));
  const proxy = await startProxy({ 'site.example': port });
  const route = (): string => proxy.url.replace('//', '//ann:secret@');
  const gate = await startGate({
    route,
    isProtected: (asked) => asked === port,
    isServicePort: (asked) => asked === 7,
  });
  expect(await ask(gate, 'http://site.example/page')).toBe('200 Hello');
  expect(await ask(gate, `http://rebound.example:${port}/`)).toBe('refused');
  expect(await ask(gate, 'http://rebound.example:7/')).toBe('refused');
  expect(proxy.seen).toEqual(['GET http://site.example/page']);
  expect(proxy.authorizations).toEqual([`Basic ${btoa('ann:secret')}`]);
});
