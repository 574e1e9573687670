import { writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import path from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { WebSocketServer } from 'ws';
import { startTestBackend } from '#services/local-backend/test-backend.ts';
import { addressMapVariable } from '#shared/address-map.ts';
import { NOTIFY_SOCKET_PATH } from '#shared/cloud-sessions/protocol.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { eventually } from '#test/eventually.ts';
import { listen, startProxy, startSecureServer } from '#test/http-servers.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { announceNetworkReturn } from './network-return.ts';
import { getEffectiveProxy } from './proxy/proxy-snapshot.ts';
import { ReconnectingSocket } from './reconnecting-socket.ts';

function createSocket(
  address: string,
  onMessage: (data: string | Buffer) => void = () => {},
  headers?: Record<string, string>,
) {
  const socket = new ReconnectingSocket({
    connect: (open) => open(address, headers),
    onOpen() {},
    onMessage,
    onRetry() {},
    log,
  });
  onTestFinished(() => socket.stop());
  return socket;
}

it('carries texts and bytes', async () => {
  const server = createServer();
  new WebSocketServer({ server }).on('connection', (peer) => {
    peer.on('message', (data, isBinary) => peer.send(data, { binary: isBinary }));
  });
  const received: unknown[] = [];
  const socket = createSocket(`ws://127.0.0.1:${await listen(server)}`, (data) =>
    received.push(data),
  );
  await socket.connect();
  const sent = ['grüße', Buffer.from([0, 255])];
  sent.forEach(socket.send);
  await eventually(() => received.length).toBe(sent.length);
  expect(received).toEqual(sent);
});

it('passes on no message that would take all memory when it is parsed', async () => {
  const server = createServer();
  let connections = 0;
  new WebSocketServer({ server }).on('connection', (peer) => {
    connections += 1;
    peer.send(connections === 1 ? `[${'{},'.repeat(1_000_000)}0]` : 'small');
  });
  const received: unknown[] = [];
  const socket = createSocket(`ws://127.0.0.1:${await listen(server)}`, (data) =>
    received.push(data),
  );
  await socket.connect();
  await eventually(() => received.length).toBe(1);
  expect(received).toEqual(['small']);
});

it('replaces a connection that was silent during a sleep, and only asks one that was not', async () => {
  const server = createServer();
  const pings: number[] = [];
  let count = 0;
  new WebSocketServer({ server, autoPong: false }).on('connection', (peer) => {
    const number = ++count;
    peer.on('ping', () => pings.push(number));
  });
  const address = `ws://127.0.0.1:${await listen(server)}`;
  const heartbeat = { intervalMs: 1_000_000, timeoutMs: 2_000_000 };
  const options = { onOpen() {}, onMessage() {}, onRetry() {}, firstDelayMs: 1, heartbeat, log };
  const socket = new ReconnectingSocket({ connect: (open) => open(address), ...options });
  onTestFinished(() => socket.stop());
  await socket.connect();
  await eventually(() => count).toBe(1);
  announceNetworkReturn();
  await eventually(() => pings).toEqual([1]);
  const wokenAt = Date.now() + 1.6 * heartbeat.intervalMs;
  const clock = vi.spyOn(Date, 'now').mockReturnValue(wokenAt);
  announceNetworkReturn();
  clock.mockRestore();
  await eventually(() => count).toBe(2);
  expect(pings).toEqual([1]);
});

it('reaches the local services by the address map, without the proxy', async () => {
  const { addressMapFile, close, signIn } = await startTestBackend();
  onTestFinished(close);
  vi.stubEnv(addressMapVariable, addressMapFile);
  onTestFinished(() => void vi.unstubAllEnvs());
  const { url: proxyUrl } = await startProxy({});
  getEffectiveProxy().updateEffectiveProxySnapshot({ source: 'manual', proxyUrl }, 'test');
  const connect = (accessToken: string) => {
    const headers = { authorization: `Bearer ${accessToken}` };
    const address = `${serviceOrigins.api.replace('https:', 'wss:')}${NOTIFY_SOCKET_PATH}`;
    return createSocket(address, () => {}, headers).connect();
  };
  await connect(signIn().accessToken);
  await expect(connect('guess')).rejects.toThrow('Unexpected server response: 401');
});

it('trusts the certificate authorities that the device adds, also through a proxy', async () => {
  const hosts = ['localhost', 'gateway.example'];
  const { port, authority } = await startSecureServer(hosts, (_incoming, outgoing) =>
    outgoing.writeHead(403).end(),
  );
  const file = path.join(temporaryDirectory(), 'authority.pem');
  writeFileSync(file, authority);
  vi.stubEnv('NODE_EXTRA_CA_CERTS', file);
  // The handshake gets as far as the server's own answer.
  const expectAnswer = (address: string) =>
    expect(createSocket(address).connect()).rejects.toThrow('Unexpected server response: 403');
  await expectAnswer(`wss://localhost:${port}`);
  const proxy = await startProxy({ 'gateway.example': port });
  getEffectiveProxy().updateEffectiveProxySnapshot(
    { source: 'manual', proxyUrl: proxy.url },
    'test',
  );
  await expectAnswer('wss://gateway.example');
  expect(proxy.seen).toEqual(['CONNECT gateway.example:443']);
});
