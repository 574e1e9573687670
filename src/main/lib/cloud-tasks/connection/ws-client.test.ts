import { once } from 'node:events';
import { createServer } from 'node:http';
import { expect, onTestFinished, test, vi } from 'vitest';
import { type WebSocket, WebSocketServer } from 'ws';
import { backoffDelay } from '#shared/async/backoff.ts';
import { CLOSE_CODE, type Frame } from '#shared/cloud-sessions/protocol.ts';
import { type CategoryLogger, silentLogger } from '#shared/logger.ts';
import { eventually } from '#test/eventually.ts';
import { listen } from '#test/http-servers.ts';
import { getReconnectBackoff, type Payload, WsClient, type WsClientOptions } from './ws-client.ts';

async function setUp(options: Partial<WsClientOptions> = {}) {
  const server = createServer();
  const sockets: WebSocket[] = [];
  const received: Frame[] = [];
  new WebSocketServer({ server }).on('connection', (socket) => {
    sockets.push(socket);
    socket.on('message', (data: Buffer) => received.push(JSON.parse(data.toString()) as Frame));
  });
  const address = `ws://127.0.0.1:${await listen(server)}`;
  const seen: Record<'control' | 'data' | 'request', Payload[]> = {
    control: [],
    data: [],
    request: [],
  };
  const states: string[] = [];
  const log = {
    ...silentLogger,
    debug: vi.fn<CategoryLogger['debug']>(),
    warn: vi.fn<CategoryLogger['warn']>(),
  };
  const client = new WsClient({
    connect: (open) => open(address),
    onState: (state) => states.push(state),
    onControl: (payload) => seen.control.push(payload),
    onData: (payload) => seen.data.push(payload),
    onDataRequest: (payload) => seen.request.push(payload),
    reconnect: { baseDelay: 1, maxDelay: 1 },
    log,
    ...options,
  });
  onTestFinished(() => client.disconnect());
  const request = (id: number, ms?: number) =>
    client.sendRequest(
      { type: 'data', payload: { jsonrpc: '2.0', id, method: 'ask' } },
      id,
      ms === undefined ? {} : { ms },
    );
  const send = (payload: object, type = 'data') =>
    sockets.at(-1)!.send(Buffer.from(JSON.stringify({ type, payload })));
  return { client, sockets, received, seen, states, log, request, send };
}

test('leads each payload to whoever waits for it', async () => {
  const { client, received, seen, log, request, send } = await setUp();
  await client.connect();
  const [answered, refused] = [request(-1), request(-2)];
  const event = { id: -1, result: 'event', _meta: { event_id: 'e', seq_id: 1 } };
  send(event);
  send({ id: -1, result: 'answer' });
  send({ id: -1, result: 'again' });
  send({ id: -2, error: { code: 7, message: 'no', data: { code: 'X' } } });
  send({ id: 9, result: 'unasked' }, 'control');
  send({ id: 'r', method: 'do' });
  send({ method: 'note' });
  send({ method: 'note' }, 'control');
  send({ method: 'ping' }, 'control');
  send({}, 'other');
  await expect(answered).resolves.toBe('answer');
  await expect(refused).rejects.toMatchObject({ code: 7, message: 'no', data: { code: 'X' } });
  await eventually(() => received.at(-1)?.payload.method).toBe('pong');
  await eventually(() => seen).toEqual({
    control: [{ id: 9, result: 'unasked' }, { method: 'note' }],
    data: [event, { id: -1, result: 'again' }, { method: 'note' }],
    request: [{ id: 'r', method: 'do' }],
  });
  expect(log.debug).toHaveBeenCalledWith(
    '[WsClient] Ignoring duplicate response for id:',
    expect.anything(),
  );
  expect(log.warn.mock.calls.map(([message]) => message as string)).toEqual([
    '[WsClient] Received response for unknown id:',
    '[WsClient] Unknown message type:',
  ]);
  await expect(request(-3, 5)).rejects.toThrow('Request -3 timed out');
});

test('a request fails with its connection, which comes back unless the client has closed it', async () => {
  const attempts: boolean[] = [];
  const { client, sockets, states, request } = await setUp({
    onConnectAttempt: () => {
      throw new Error('Diagnostics must not matter');
    },
    onConnectSuccess: ({ isReconnect }) => attempts.push(isReconnect),
    // A server that restarts is not waited for.
    reconnect: { baseDelay: 60_000, maxDelay: 60_000 },
  });
  await expect(request(-1)).rejects.toThrow('WebSocket not open');
  await Promise.all([client.connect(), client.connect()]);
  const lost = request(-1);
  sockets[0]!.close(CLOSE_CODE.SERVER_RESTART);
  await expect(lost).rejects.toThrow('Disconnected');
  await eventually(() => client.isConnected()).toBe(true);
  const pending = request(-2);
  const closed = once(sockets[1]!, 'close');
  client.disconnect();
  await expect(pending).rejects.toThrow('Disconnected');
  expect((await closed)[0]).toBe(CLOSE_CODE.SESSION_END);
  expect(states).toEqual([
    'connecting',
    'connected',
    'reconnecting',
    'connecting',
    'connected',
    'disconnected',
  ]);
  expect(attempts).toEqual([false, true]);
  expect(sockets).toHaveLength(2);
});

test('a silent connection is replaced', async () => {
  const { client, sockets, log } = await setUp({ heartbeat: { intervalMs: 10, timeoutMs: 10 } });
  await client.connect();
  await eventually(() => sockets.length).toBeGreaterThan(1);
  expect(log.warn).toHaveBeenCalledWith('[WsClient] Pong timeout — connection dead');
});

test('gives up after the last attempt', async () => {
  const onError = vi.fn<(error: unknown) => void>();
  const { client } = await setUp({
    connect: async () => ({ status: 503 }),
    reconnect: { baseDelay: 1, maxDelay: 1, maxRetries: 3 },
    onError,
  });
  await expect(client.connect()).rejects.toThrow('503');
  await eventually(() => onError.mock.calls).toEqual([
    [new Error('Max reconnect retries exceeded')],
  ]);
  expect(client.state).toBe('disconnected');
});

test.each([
  [CLOSE_CODE.SERVER_RESTART, 0, 0, 0],
  [CLOSE_CODE.SERVER_RESTART, 1, 1500, 2500],
  [CLOSE_CODE.RATE_LIMITED, 0, 3750, 6250],
  [CLOSE_CODE.TOKEN_EXPIRED, 0, 3750, 6250],
  [undefined, 4, 12_000, 20_000],
  [CLOSE_CODE.HEARTBEAT_FAILED, 9, 22_500, 37_500],
])('after close code %s and %i retries, waits %i to %i ms', (code, retries, least, most) => {
  const delays = [0, 1].map((value) =>
    backoffDelay(retries, { ...getReconnectBackoff(retries, code), random: () => value }),
  );
  expect(delays).toEqual([least, most]);
});
