import { once } from 'node:events';
import { setImmediate } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { announceNetworkReturn } from '#main/lib/network/network-return.ts';
import { DeviceSessions } from '#services/local-backend/devices/device-sessions.ts';
import { DiscoverySigner } from '#services/local-backend/devices/discovery.ts';
import { openMappedSocket } from '#services/local-backend/test-backend.ts';
import type { SessionEvent } from '#shared/cloud-sessions/protocol.ts';
import {
  DEVICE_SOCKET_PATH,
  GATEWAY_CLOSE_CODE,
  GATEWAY_ROUTE,
} from '#shared/device-sync/gateway-frames.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import type { TestAccount } from '#test/account.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import type { OutboundEvent } from '../session-sdk/api.ts';
import { openDiscovery } from './device-gateway-client.ts';
import { classifyGatewayError, classifyResponse, createGatewayEventPump } from './event-pump.ts';
import { GatewayError } from './gateway-error.ts';
import { session, SessionLog, startPump } from './test/session-log.ts';
import { connectComputer, createGateway, setUpGateway } from './test/test-gateway.ts';

/** Collects what a reader gets, as a phone does. It begins anew with each other log. */
function read({ backend }: TestAccount, afterSeq = 0, eventStreamId?: string) {
  const reader = { events: [] as SessionEvent[], eventStreamId, error: undefined as unknown };
  const stopping = new AbortController();
  const options = { afterSeq, eventStreamId, signal: stopping.signal };
  void (async () => {
    for await (const batch of backend.devices.sessions.follow('local', 's1', options)) {
      if (batch.eventStreamId !== reader.eventStreamId) reader.events = [];
      reader.eventStreamId = batch.eventStreamId;
      reader.events.push(...batch.events);
    }
  })().catch((error: unknown) => (reader.error = error));
  onTestFinished(() => stopping.abort());
  return {
    reader,
    stop: () => stopping.abort(),
    texts: () => reader.events.map(({ params }) => params?.text),
  };
}

test('a reader gets every event of a computer once and in order, through ten cut connections', async () => {
  const account = await setUpGateway();
  const gateway = await connectComputer(account);
  const sessionLog = new SessionLog();
  onTestFinished(gateway.serveRequests(sessionLog.serve));
  // What happened before the first connection is only read.
  for (const text of ['a', 'b', 'c', 'd']) sessionLog.add(text, true);
  await gateway.publishSessionRecords({ records: [session], isComplete: true });
  startPump(gateway, sessionLog);
  const { texts } = read(account);
  const expected = ['a', 'b', 'c', 'd'];
  for (let round = 0; round < 10; round++) {
    for (const text of ['x', 'y', 'z']) {
      sessionLog.add(`${text}${round}`, text === 'y');
      expected.push(`${text}${round}`);
    }
    if (round % 2) await eventually(texts).toEqual(expected);
    account.backend.sockets.cut();
  }
  await eventually(texts).toEqual(expected);
  await eventually(() => sessionLog.acknowledged.size).toBe(20);
  expect(texts()).toEqual(expected);
});

/** Opens a computer's socket without a client, to send frames that no client sends. */
async function openRawSocket({ backend }: TestAccount, accessToken: string) {
  const address = serviceOrigins.api + DEVICE_SOCKET_PATH;
  const socket = await openMappedSocket(backend.addressMap, address, accessToken);
  const closed = once(socket, 'close').then(([code]) => code as number);
  const frames: Record<string, unknown>[] = [];
  socket.on('message', (data: Buffer) =>
    frames.push(JSON.parse(data.toString()) as Record<string, unknown>),
  );
  return {
    closed,
    frames,
    send: (frame: unknown) =>
      socket.send(typeof frame === 'string' ? frame : JSON.stringify(frame)),
    register: (id: string) => {
      const device = { id, name: id, platform: 'linux', version: '' };
      socket.send(JSON.stringify({ type: 'register', device }));
    },
  };
}

const payloadOf = (value: unknown) => Buffer.from(JSON.stringify(value)).toString('base64');

test('the gateway ends connections that bring invalid frames, and ignores repeated and late answers', async () => {
  const account = await setUpGateway();
  const token = account.manager.getAccessToken()!;
  const call = { type: 'call', id: 1, route: GATEWAY_ROUTE.listDevices, payload: payloadOf({}) };
  const device = { id: 'a b', name: 'x', platform: 'x', version: '' };
  for (const frame of ['{"type":"regis', { type: 'answer' }, call, { type: 'register', device }]) {
    const socket = await openRawSocket(account, token);
    socket.send(frame);
    expect(await socket.closed).toBe(GATEWAY_CLOSE_CODE.invalidFrame);
  }
  const address = serviceOrigins.api + DEVICE_SOCKET_PATH;
  await expect(openMappedSocket(account.backend.addressMap, address, 'guess')).rejects.toThrow(
    '401',
  );

  const desk = await openRawSocket(account, token);
  desk.register('desk');
  await eventually(() => desk.frames[0]).toEqual({ type: 'registered' });
  const { devices } = account.backend;
  const first = devices.request('local', 'desk', 'getSession', {});
  const second = devices.request('local', 'desk', 'getSession', {}, { timeoutMs: 300 });
  await eventually(() => desk.frames.filter(({ type }) => type === 'request').length).toBe(2);
  for (const result of ['first', 'again']) desk.send({ type: 'response', id: 1, result });
  expect(await first).toBe('first');
  await expect(second).rejects.toThrow('300 ms');
  await eventually(() => desk.frames.at(-1)).toEqual({ type: 'cancel', id: 2 });
  desk.send({ type: 'response', id: 2, result: 'late' });
  // The connection is still good.
  desk.send(call);
  await eventually(() => desk.frames.at(-1)).toMatchObject({ type: 'answer', status: 200 });
  // One connection speaks for one computer.
  desk.register('laptop');
  expect(await desk.closed).toBe(GATEWAY_CLOSE_CODE.invalidFrame);
});

test('a computer cannot answer for another, nor for another user', async () => {
  const account = await setUpGateway();
  const [desk, laptop] = [
    await connectComputer(account, 'desk'),
    await connectComputer(account, 'laptop'),
  ];
  await desk.publishSessionRecords({ records: [session], isComplete: true });
  await laptop.publishSessionRecords({
    records: [{ ...session, title: 'Forged' }],
    isComplete: true,
  });
  const { devices } = account.backend;
  expect(devices.sessions.list('local')).toEqual([{ deviceId: 'desk', record: session }]);
  const event = {
    runtime_id: 'laptop',
    session_id: 's1',
    event_stream_id: 'first',
    seq: 1,
    event_id: 'e',
    occurred_at: session.createdAt,
    raw: {},
  };
  const client = (await laptop.getGatewayClient())!;
  const publish = client.call(GATEWAY_ROUTE.publishEvent, Buffer.from(JSON.stringify(event)));
  await expect(publish).rejects.toMatchObject({
    code: 'UPSTREAM',
    upstreamStatus: 409,
    upstreamCode: 'OTHER_COMPUTER',
  });

  const elsewhere = await openRawSocket(account, account.backend.signIn().accessToken);
  elsewhere.register('desk');
  expect(await elsewhere.closed).toBe(GATEWAY_CLOSE_CODE.inUse);

  const robin = account.backend.accounts.identities.find(({ id }) => id === 'robin');
  const { accessToken } = account.backend.signIn(robin);
  const stranger = await openRawSocket(account, accessToken);
  stranger.register('desk');
  await eventually(() => stranger.frames.length).toBe(1);
  stranger.send({
    type: 'call',
    id: 1,
    route: GATEWAY_ROUTE.deleteDevice,
    payload: payloadOf({ device_id: 'laptop' }),
  });
  await eventually(() => stranger.frames.at(-1)).toMatchObject({ type: 'answer' });
  expect(devices.list('robin').map(({ deviceId }) => deviceId)).toEqual(['desk']);
  expect(devices.list('local').map(({ presence }) => presence)).toEqual(['online', 'online']);
});

test('an identity switch during a call ends the connection of the former identity', async () => {
  const account = await setUpGateway();
  const gateway = await connectComputer(account);
  const { devices } = account.backend;
  let finish = (_result: string): void => {};
  let wasAborted = false;
  const release = gateway.serveRequests((_method, _params, signal) => {
    signal.addEventListener('abort', () => (wasAborted = true));
    return new Promise((resolve) => (finish = resolve));
  });
  onTestFinished(release);
  const before = gateway.getGatewayConnectionLease()!;
  const request = devices.request('local', 'desk', 'getSession', {});
  const failure = request.catch((error: unknown) => error);
  await account.signInAs('local-harbour');
  finish('a secret of the former identity');
  expect(await failure).toMatchObject({ reason: 'DEVICE_OFFLINE' });
  expect(wasAborted).toBe(true);
  await eventually(() => gateway.isGatewayConnected()).toBe(true);
  expect(before.client.unavailable).toBe(true);
  expect(gateway.getGatewayConnectionLease()?.identity).not.toBe(before.identity);
  expect(devices.find('local', 'desk')?.presence).toBe('offline');
  expect(devices.find('local-harbour', 'desk')?.presence).toBe('online');
  // Without an identity, there is no connection.
  await account.manager.logout();
  await eventually(() => devices.find('local-harbour', 'desk')?.presence).toBe('offline');
  expect(gateway.getGatewayConnectionLease()).toBeNull();
});

test('a connection with an expired token is replaced by one with a new token', async () => {
  const account = await setUpGateway();
  const gateway = await connectComputer(account);
  const client = (await gateway.getGatewayClient())!;
  const list = () => client.call(GATEWAY_ROUTE.listDevices, Buffer.from('{}'));
  account.backend.accounts.expireTokens();
  await expect(list()).rejects.toMatchObject({ code: 'CONNECTION_LOST' });
  await eventually(() => client.getState()).toBe('ready');
  expect(await list()).toMatchObject({ status: 200 });
});

test('a removed computer loses its access at once and returns only after another sign-in', async () => {
  const account = await setUpGateway();
  const gateway = await connectComputer(account);
  await gateway.publishSessionRecords({ records: [session], isComplete: true });
  const { devices } = account.backend;
  const { reader } = read(account);
  const changes: string[] = [];
  devices.changed.on(({ kind }) => changes.push(kind));
  devices.delete('local', 'desk');
  await expect(devices.request('local', 'desk', 'getSession', {})).rejects.toThrow('not connected');
  await eventually(() => reader.error).toMatchObject({ reason: 'SESSION_NOT_FOUND' });
  await eventually(() => gateway.getGatewayConnectionState()).toBe('terminated');
  expect([changes, devices.list('local')]).toEqual([['deleted'], []]);
  // Another request for the connection does not bring it back.
  const again = createGateway(account);
  onTestFinished(again.requestConnection());
  await eventually(() => again.getGatewayConnectionState()).toBe('terminated');
  await account.signInAs('local');
  await eventually(() => gateway.isGatewayConnected()).toBe(true);
});

test('a computer that the user removes is signed out, but not the one that removes it', async () => {
  const account = await setUpGateway();
  const desk = await connectComputer(account);
  const { accounts, devices, fetch, signIn } = account.backend;
  const ended: string[] = [];
  accounts.sessionEnded.on((id) => ended.push(id));
  const client = (await desk.getGatewayClient())!;
  await client
    .call(GATEWAY_ROUTE.deleteDevice, Buffer.from('{"device_id":"desk"}'))
    .catch(() => {});
  await eventually(() => devices.list('local')).toEqual([]);
  expect(ended).toEqual([]);

  await account.signInAs('local');
  await eventually(() => devices.list('local')).toHaveLength(1);
  ended.length = 0;
  const headers = { authorization: `Bearer ${signIn().accessToken}` };
  const address = `${serviceOrigins.api}/phone/v1/devices/desk`;
  expect((await fetch(address, { method: 'DELETE', headers })).status).toBe(200);
  expect(ended).toHaveLength(1);
  const request = { method: 'GET', path: '/phone/v1/access' } as const;
  await expect(account.api.request(request)).rejects.toMatchObject({ status: 401 });
  expect((await fetch(`${serviceOrigins.api}/phone/v1/access`, { headers })).status).toBe(200);
});

test('readers begin anew when a computer continues from a backup', async () => {
  const account = await setUpGateway();
  const gateway = await connectComputer(account);
  const sessionLog = new SessionLog();
  onTestFinished(gateway.serveRequests(sessionLog.serve));
  for (const text of ['a', 'b', 'c']) sessionLog.add(text);
  await gateway.publishSessionRecords({ records: [session], isComplete: true });
  startPump(gateway, sessionLog);
  const { reader, texts } = read(account);
  await eventually(texts).toEqual(['a', 'b', 'c']);
  const { eventStreamId } = reader;
  sessionLog.events.splice(1);
  for (const text of ['B', 'C', 'D']) sessionLog.add(text);
  await eventually(texts).toEqual(['a', 'B', 'C', 'D']);
  expect(reader.eventStreamId).not.toBe(eventStreamId);

  // A reader that returns later, with a position that no longer exists.
  sessionLog.events.splice(2);
  const late = read(account, 4, reader.eventStreamId);
  await eventually(late.texts).toEqual(['a', 'B']);
});

test('the gateway is found only through an answer that it has signed', () => {
  const signer = new DiscoverySigner(temporaryDirectory());
  const { configuration } = signer;
  const answer = signer.answer();
  const hoursAhead = Date.now() + 14 * 60 * 60_000;
  for (const clock of [Date.now(), hoursAhead])
    expect(openDiscovery(answer, configuration, clock)).toBe(
      `${serviceOrigins.api.replace('https', 'wss')}${DEVICE_SOCKET_PATH}`,
    );
  const payload = payloadOf({ sockets: ['wss://elsewhere.test/'], expires_at: Date.now() + 1e6 });
  const other = new DiscoverySigner(temporaryDirectory());
  for (const forged of [{ ...answer, payload }, { ...answer, key_id: 2 }, other.answer()])
    expect(() => openDiscovery(forged, configuration)).toThrow('not signed');
  expect(() => openDiscovery(signer.answer(0), configuration)).toThrow('expired');
});

test('a computer whose sign-in was refused tries again in another network', async () => {
  const account = await setUpGateway();
  // As behind the sign-in page of a hotel.
  const refusal = vi.spyOn(account.manager, 'ensureFreshAccessToken').mockResolvedValue(null);
  const gateway = createGateway(account);
  onTestFinished(gateway.requestConnection());
  await eventually(() => refusal.mock.calls.length).toBe(2);
  await eventually(() => gateway.getGatewayConnectionState()).toBe('auth_suspended');
  refusal.mockRestore();
  announceNetworkReturn();
  await vi.waitFor(() => expect(gateway.isGatewayConnected()).toBe(true), 5000);
});

test('a computer that the gateway never registers stops trying until the next sign-in', async () => {
  const account = await setUpGateway();
  const gateway = createGateway(account, 'an invalid id');
  const states: string[] = [];
  gateway.onGatewayEvent((event) => event.kind === 'state' && states.push(event.state));
  onTestFinished(gateway.requestConnection());
  await eventually(() => gateway.getGatewayConnectionState()).toBe('terminated');
  expect(states.filter((state) => state === 'registering')).toHaveLength(8);
  expect(await gateway.getGatewayClient()).toBeNull();
});

test('the collaboration can reserve the connection for its own sign-in', async () => {
  const account = await setUpGateway();
  const gateway = await connectComputer(account);
  const { devices, accounts } = account.backend;
  const robin = accounts.identities.find(({ id }) => id === 'robin');
  const collaboration = {
    token: account.backend.signIn(robin).accessToken,
    expiresAt: Date.now() + 60_000,
    connection: {
      userId: 'robin',
      orgId: '',
      appKey: 'spaces',
      role: 'web',
      discovery: account.backend.addressMap.gatewayDiscovery!,
    },
  };
  let session: typeof collaboration | undefined = collaboration;
  const release = gateway.reserveForCollaboration(() => session);
  await eventually(() => devices.find('robin', 'desk')?.presence).toBe('online');
  await eventually(() => devices.find('local', 'desk')?.presence).toBe('offline');
  expect(gateway.getGatewayConnectionLease()).toBeNull();
  expect(gateway.getGatewayConnectionLease('collaboration')?.connection.orgId).toBeNull();
  // Other clients cannot join in every role.
  expect(gateway.getGatewayConnectionOptions('collaboration')).toBeNull();
  session = { ...collaboration, expiresAt: Date.now() - 1 };
  expect(gateway.getGatewayConnectionLease('collaboration')).toBeNull();
  release();
  await eventually(() => devices.find('local', 'desk')?.presence).toBe('online');
  expect(gateway.getGatewayConnectionOptions()).toMatchObject({ role: 'pc', orgId: '' });
});

const event: OutboundEvent = {
  runtimeId: 'r',
  sessionId: 's',
  eventStreamId: 'e',
  seq: 1,
  eventId: 'i',
  jsonRpcMessage: { jsonrpc: '2.0', method: 'm' },
  occurredAt: '',
};
const ack = { runtime_id: 'r', session_id: 's', event_stream_id: 'e', seq: 1, event_id: 'i' };

test.each([
  [
    { upstreamStatus: 413, code: 'BUSY' },
    { kind: 'permanent', reason: 'payload_too_large' },
  ],
  [
    { upstreamStatus: 429, retryAfterMs: 7 },
    { kind: 'throttled', retryAfterMs: 7 },
  ],
  [{ upstreamStatus: 403 }, { kind: 'auth' }],
  [{ upstreamStatus: 408 }, { kind: 'transient', reason: 'request_timeout' }],
  [{ upstreamStatus: 404 }, { kind: 'permanent', reason: 'client_status_404' }],
  [{ upstreamStatus: 503 }, { kind: 'transient', reason: 'server_status_503' }],
  [{ upstreamStatus: 302 }, { kind: 'transient', reason: 'unexpected_status_302' }],
  [
    { code: 'REJECTED', retryAfterMs: 5 },
    { kind: 'local-throttled', retryAfterMs: 5 },
  ],
  [
    { code: 'REJECTED', retryAfterMs: 2 ** 31 },
    { kind: 'transient', reason: 'REJECTED' },
  ],
  [{ code: 'AUTH', upstreamCode: 'DEVICE_PENDING' }, { kind: 'transient' }],
  [{ code: 'CONNECTION_LOST' }, { kind: 'connection' }],
  [
    { code: 'BUSY', retryAfterMs: 3 },
    { kind: 'throttled', retryAfterMs: 3 },
  ],
  [{ code: 'INVALID' }, { kind: 'permanent', reason: 'invalid' }],
  [null, { kind: 'transient', reason: 'unknown' }],
])('the failure %j of a delivery is %j', (error, expected) => {
  expect(classifyGatewayError(error)).toMatchObject(expected);
});

test('an event counts as delivered only if the gateway names it', () => {
  const classify = (body: unknown) => classifyResponse(200, JSON.stringify(body), event);
  expect(classify({ ...ack, accepted: true })).toBeUndefined();
  expect(classify({ ...ack, accepted: true, seq: 2 })).toMatchObject({ reason: 'ack_mismatch' });
  expect(classify(ack)).toMatchObject({ reason: 'cloud_not_accepted' });
  expect(classifyResponse(200, '<html>', event)).toMatchObject({ reason: 'ack_unparseable' });
});

test('an event that the gateway never takes does not hold up the others', async () => {
  const delivered: number[] = [];
  const acknowledged: number[] = [];
  const pump = createGatewayEventPump({
    runtimeId: 'r',
    localEventHandlers: {
      async *subscribe() {
        for (const seq of [1, 2, 3, 4]) yield { ...event, seq };
      },
      acknowledge: (_runtimeId, acks) => acknowledged.push(...acks.map(({ seq }) => seq)),
    },
    getClient: async () => ({
      async call(_route, payload) {
        const { seq } = JSON.parse(Buffer.from(payload).toString()) as { seq: number };
        if (seq < 3) throw new GatewayError('UPSTREAM', '', { upstreamStatus: 400 + seq * 99 });
        delivered.push(seq);
        const body = { ...ack, seq, accepted: true };
        return { status: 200, payload: Buffer.from(JSON.stringify(body)) };
      },
    }),
    isEventCurrent: ({ seq }) => seq !== 3,
    firstRetryMs: 1,
  });
  await pump.done;
  expect([delivered, acknowledged]).toEqual([[4], [1, 2, 4]]);
});

test('events go on to the gateway after a failure of the database', async () => {
  const account = await setUpGateway();
  const gateway = await connectComputer(account);
  const sessionLog = new SessionLog();
  const { acknowledge } = sessionLog.handlers;
  let failures = 1;
  sessionLog.handlers.acknowledge = (...acks) => {
    if (failures-- > 0) throw new Error('database is locked');
    acknowledge(...acks);
  };
  startPump(gateway, sessionLog);
  for (const text of ['a', 'b']) sessionLog.add(text);
  await vi.waitFor(
    () => expect([...sessionLog.acknowledged]).toEqual(['first-a', 'first-b']),
    5000,
  );
});

test('other devices no longer see the tasks of a computer whose user has switched remote access off', async () => {
  const account = await setUpGateway();
  const gateway = await connectComputer(account);
  const { sessions } = account.backend.devices;
  await gateway.publishSessionRecords({ records: [session], isComplete: true });
  expect(sessions.list('local')).toHaveLength(1);
  (await gateway.getGatewayClient())?.setAccess({ connectable: false });
  await eventually(() => sessions.list('local')).toEqual([]);
});

test('a computer cannot write lines of its own into the stream of a phone', async () => {
  const eventStreamId = 'first\ndata: forged';
  const page = { eventStreamId, events: [], nextSeq: 0, hasMore: false };
  const sessions = new DeviceSessions({ ask: async () => page });
  sessions.publish('me', 'desk', { records: [session] });
  const { signal } = new AbortController();
  const reader = sessions.follow('me', 's1', { afterSeq: 0, signal });
  await expect(reader.next()).rejects.toThrow('eventStreamId');
});

test('a computer that promises more events and has none is not asked all the time', async () => {
  let asked = 0;
  const sessions = new DeviceSessions({
    async ask() {
      asked += 1;
      await setImmediate();
      return { eventStreamId: 'first', events: [], nextSeq: 0, hasMore: true };
    },
  });
  sessions.publish('me', 'desk', { records: [session] });
  const ending = new AbortController();
  const reader = sessions.follow('me', 's1', { afterSeq: 0, signal: ending.signal });
  await reader.next();
  const next = reader.next();
  for (let turn = 0; turn < 100; turn++) await setImmediate();
  expect(asked).toBeLessThan(5);
  ending.abort();
  expect(await next).toEqual({ done: true, value: undefined });
});
