import { once } from 'node:events';
import { connect, createServer, type Socket } from 'node:net';
import { text } from 'node:stream/consumers';
import { createSecureContext } from 'node:tls';
import { expect, it } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import {
  closedPort,
  listen,
  startProxy,
  startSecureServer,
  startServer,
} from '#test/http-servers.ts';
import { createTestProxyNetwork } from '#test/network.ts';
import { MainProcessProxy } from './main-process-proxy.ts';
import { fetchThroughSocksProxy } from './socks-connection.ts';

function startNetwork(getTrustedContext = () => createSecureContext(), environment = {}) {
  const { controller, fetch } = createTestProxyNetwork({ environment }, { getTrustedContext });
  return { apply: controller.apply.bind(controller), fetch };
}

/** Starts a SOCKS proxy that accepts one user and resolves every name to this machine. */
async function startSocksServer(): Promise<{ url: string; asked: string[] }> {
  const asked: string[] = [];
  const readPart = async (socket: Socket): Promise<Buffer> => (await once(socket, 'data'))[0];
  const serve = async (socket: Socket): Promise<void> => {
    socket.on('error', () => {});
    await readPart(socket);
    socket.write(Buffer.from([5, 2]));
    const login = (await readPart(socket)).toString('latin1');
    socket.write(Buffer.from([1, login === '\x01\x02me\x04p@ss' ? 0 : 1]));
    const request = await readPart(socket);
    const host = request.subarray(5, -2).toString();
    const port = request.readUInt16BE(request.length - 2);
    asked.push(`${host}:${port}`);
    const target = connect(port, '127.0.0.1', () => {
      socket.write(Buffer.from([5, 0, 0, 1, 127, 0, 0, 1, 0, 0]));
      target.pipe(socket).pipe(target);
    });
    target.on('error', () => socket.end(Buffer.from([5, 5, 0, 1, 0, 0, 0, 0, 0, 0])));
  };
  const server = createServer((socket) => void serve(socket));
  return { url: `socks5://me:p%40ss@127.0.0.1:${await listen(server)}`, asked };
}

it('leads plain and encrypted requests through a SOCKS proxy', async () => {
  const plain = await startServer((incoming, outgoing) => {
    outgoing.setHeader('X-Seen', JSON.stringify(incoming.headers));
    incoming.pipe(outgoing);
  });
  const secure = await startSecureServer(['secure.test'], (_incoming, outgoing) =>
    outgoing.end('secure'),
  );
  const socks = await startSocksServer();
  const { apply, fetch } = startNetwork(() => createSecureContext({ ca: secure.authority }));
  await apply({ mode: 'manual', url: socks.url });

  const response = await fetch(`http://plain.test:${plain}`, { method: 'POST', body: 'hello' });
  expect(await response.text()).toBe('hello');
  expect(response.headers.get('X-Seen')).not.toContain('proxy-');
  expect(await (await fetch(`https://secure.test:${secure.port}`)).text()).toBe('secure');
  expect(socks.asked).toEqual([`plain.test:${plain}`, `secure.test:${secure.port}`]);
});

it('fails where the SOCKS proxy does, and where there is none to speak to', async () => {
  const { apply, fetch } = startNetwork();
  await apply({ mode: 'manual', url: `socks5://127.0.0.1:${await closedPort()}` });
  expect((await fetch('http://0.0.0.0:81')).status).toBe(502);
  await expect(fetch('https://0.0.0.0:81')).rejects.toThrow('fetch failed');

  const port = await startServer((_incoming, outgoing) => outgoing.end());
  for (const url of ['socks9://nonsense', undefined]) {
    await apply({ mode: 'manual', url });
    await expect(fetch(`http://0.0.0.0:${port}`)).rejects.toThrow('fetch failed');
  }
  await apply({ mode: 'direct' });
  expect((await fetch(`http://0.0.0.0:${port}`)).status).toBe(200);
});

it('finds out whether a SOCKS proxy leads anywhere', async () => {
  const socks = await startSocksServer();
  const broken = await startServer((_incoming, outgoing) => outgoing.writeHead(500).end('no'));
  const silent = await startServer(() => {});
  const test = (port: number, timeoutMs = 15_000) =>
    fetchThroughSocksProxy(socks.url, `http://a.test:${port}/`, timeoutMs);
  await test(broken);
  await expect(test(silent, 300)).rejects.toThrow('took longer than 300 ms');
  await expect(test(await closedPort())).rejects.toThrow('rejected');
});

it('takes the proxy of the environment unless the setting says otherwise', async () => {
  const proxy = await startProxy();
  const port = await startServer((_incoming, outgoing) => outgoing.end());
  const environment = { HTTP_PROXY: new URL(proxy.url).host };
  const { apply, fetch } = startNetwork(undefined, environment);
  const seen = [];
  for (const mode of [undefined, 'direct', 'system'] as const) {
    await apply({ mode });
    await fetch(`http://0.0.0.0:${port}`);
    seen.push(proxy.seen.length);
  }
  expect(seen).toEqual([1, 1, 2]);
});

it('serves nobody without the password', async () => {
  const socks = await startSocksServer();
  const mainProcessProxy = new MainProcessProxy({ log: silentLogger });
  const { runtimeProxyUrl = '' } = await mainProcessProxy.configureBridge(socks.url);
  const { port } = new URL(runtimeProxyUrl);
  const ask = async (request: string): Promise<string> => {
    const socket = connect(Number(port), '127.0.0.1');
    socket.end(
      `${request} HTTP/1.1\r\nHost: a.test\r\nProxy-Authorization: Basic ZzpnCg==\r\n\r\n`,
    );
    return text(socket);
  };
  for (const request of ['CONNECT a.test:443', 'GET http://a.test/']) {
    expect(await ask(request)).toMatch(/^HTTP\/1\.1 407 /);
  }
  expect(socks.asked).toEqual([]);
  await mainProcessProxy.configureBridge(undefined);
});

it('keeps one bridge for one proxy and none for others', async () => {
  const mainProcessProxy = new MainProcessProxy({ log: silentLogger });
  const configure = (url?: string) => mainProcessProxy.configureBridge(url);
  const first = await configure('socks5h://127.0.0.1:1');
  expect(await configure('socks5h://127.0.0.1:1')).toEqual(first);
  expect(first.bridge).toMatchObject({ active: true, sourceScheme: 'socks5h' });
  expect(await configure('http://proxy:3128')).toEqual({
    runtimeProxyUrl: 'http://proxy:3128/',
    bridge: { active: false },
  });
  await expect(fetch(new URL(first.runtimeProxyUrl!).origin)).rejects.toThrow('fetch failed');
});
