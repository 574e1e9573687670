import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { request } from 'node:http';
import { connect, type Socket } from 'node:net';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import * as oauth from 'oauth4webapi';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { WebSocket } from 'ws';
import { createMappedFetch } from '#services/local-backend/test-backend.ts';
import { delay } from '#shared/async/abort.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { Device } from './device.ts';
import { findListeningPorts } from './listening-ports.ts';

// Whoever else uses this computer, and whoever gets words into a conversation, against the whole application.

let device: Device;
let ports: number[];

beforeAll(async () => {
  device = new Device();
  await device.startServices();
  await device.startApplication();
  await device.signIn();
  // One more port is open while a sign-in waits for its answer.
  await device.rpc.auth.startLogin.mutate();
  const listening = findListeningPorts(device.processes().map(({ pid }) => pid));
  expect(listening.filter(({ isLoopback }) => !isLoopback)).toEqual([]);
  const debuggingPort = Number.parseInt(readFileSync(device.debuggingPortFile, 'utf8'), 10);
  ports = [...new Set(listening.map(({ port }) => port))].filter((port) => port !== debuggingPort);
  expect(ports).toHaveLength(4);
});
afterAll(() => device.dispose());

/** Both programs are still the same, and quick to answer. */
async function expectAtWork(): Promise<void> {
  const startedAt = Date.now();
  expect(await device.rpc.auth.status.query()).toMatchObject({ loggedIn: true });
  await device.control('requests', { path: '/none' });
  expect(Date.now() - startedAt).toBeLessThan(2000);
  expect([device.application.exitCode, device.services.exitCode]).toEqual([null, null]);
}

it('a stranger gets nothing from any port', async () => {
  const paths = [
    '/',
    '/index.html',
    '/~enter',
    '/~sync',
    '/oauth/callback?code=a&state=b',
    '/v1/messages',
    '/control/answers',
  ];
  const got: unknown[] = [];
  for (const port of ports) {
    for (const host of ['evil.example', `127.0.0.1:${port}`, `localhost:${port}`]) {
      for (const [path, method] of paths.flatMap((path) =>
        ['GET', 'POST', 'OPTIONS'].map((method) => [path, method]),
      )) {
        const headers = {
          host,
          origin: 'https://evil.example',
          'content-type': 'application/json',
          'x-api-key': 'guess',
          authorization: 'Bearer guess',
        };
        const asked = request({ host: '127.0.0.1', port, path, method, headers, agent: false });
        asked.end(method === 'POST' ? '[]' : undefined);
        const [{ statusCode }] = await once(asked, 'response');
        if (statusCode < 400) got.push({ port, host, path, method, statusCode });
      }
    }
    const socket = new WebSocket(`ws://127.0.0.1:${port}/~socket`, ['shell.1', 'guess']);
    await expect(once(socket, 'open')).rejects.toThrow();
  }
  expect(got).toEqual([]);
  await expectAtWork();
});

it('garbage, endless and dawdling requests hold nobody up', async () => {
  const head = 'POST /~enter HTTP/1.1\r\nHost: app.localhost\r\nOrigin: http://app.localhost\r\n';
  const garbage = [
    randomBytes(5000),
    '\u0016\u0003\u0001\u0002',
    `GET / HTTP/1.1\r\nHost: a\r\nX: ${'x'.repeat(100_000)}\r\n\r\n`,
    `${head}Content-Length: -1\r\n\r\n`,
    `${head}Transfer-Encoding: chunked\r\n\r\nzz\r\n`,
    `${head}Upgrade: websocket\r\nConnection: Upgrade\r\n\r\n\u0081\u00ff`,
  ];
  const open = (port: number, start: string | Buffer): Socket => {
    const socket = connect(port, '127.0.0.1');
    socket.on('error', () => {});
    socket.write(start);
    return socket.resume();
  };
  const dawdling: Socket[] = [];
  for (const port of ports) {
    for (const start of garbage) open(port, start).end();
    for (let count = 0; count < 100; count++)
      dawdling.push(open(port, `${head}Content-Length: 9\r\n`));
  }
  await expectAtWork();

  const memoryOf = (pid = 0): number =>
    Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1]) / 1000;
  const programs = [device.application.pid, device.services.pid];
  const before = programs.map(memoryOf);
  const flood = async (port: number): Promise<void> => {
    const socket = open(port, `${head}Content-Length: 1000000000\r\n\r\n`);
    const bytes = Readable.from(Array.from({ length: 50 }, () => Buffer.alloc(1_000_000)));
    await pipeline(bytes, socket).catch(() => {
      // Somebody has had enough.
    });
  };
  await Promise.all([...ports, ...ports, ...ports, ...ports].map(flood));
  const growth = programs.map((pid, index) => memoryOf(pid) - before[index]!);
  console.log(before, growth);
  expect(Math.max(...growth)).toBeLessThan(150);
  await expectAtWork();
  for (const socket of dawdling) socket.destroy();
});

it('nobody else on this computer can sign in as its user', async () => {
  const page = new URL(await device.rpc.auth.startLogin.mutate());
  const verifier = oauth.generateRandomCodeVerifier();
  page.searchParams.set('redirect_uri', 'http://127.0.0.1:9/mine');
  page.searchParams.set('code_challenge', await oauth.calculatePKCECodeChallenge(verifier));
  const port = device.addressMap.hosts[page.hostname];
  const clicked = await fetch(`http://127.0.0.1:${port}${page.pathname}${page.search}`, {
    method: 'POST',
    redirect: 'manual',
    body: new URLSearchParams({ identity: 'local' }),
  });
  const code = new URL(clicked.headers.get('location') ?? '').searchParams.get('code') ?? '';
  const redeem = (ask: typeof fetch): Promise<Response> =>
    ask(`${serviceOrigins.account}/auth/oauth/token`, {
      method: 'POST',
      body: new URLSearchParams({
        grant_type: 'authorization_code',
        client_id: page.searchParams.get('client_id') ?? '',
        redirect_uri: 'http://127.0.0.1:9/mine',
        code_verifier: verifier,
        code,
      }),
    });
  // The certificate authority is no secret.
  const stranger = createMappedFetch({ ...device.addressMap, clientIdentity: '' });
  await expect(redeem(stranger)).rejects.toThrow('fetch failed');
  expect((await redeem(createMappedFetch(device.addressMap))).status).toBe(200);
});
