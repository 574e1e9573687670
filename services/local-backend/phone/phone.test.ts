import { once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { type BackgroundTaskStatus, backgroundTaskPaths } from '#shared/background-tasks.ts';
import { type SessionEvent, SESSIONS_PATH } from '#shared/cloud-sessions/protocol.ts';
import { DEVICE_SOCKET_PATH } from '#shared/device-sync/gateway-frames.ts';
import type { PhoneAccess, PhonePairing } from '#shared/phone/access.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { FileCatalogue } from '../file-store/file-catalogue.ts';
import { publishFiles } from '../task-runner/task-files.ts';
import { EchoRunner } from '../sessions/test-runner.ts';
import { openMappedSocket, startTestBackend, type TestBackend } from '../test-backend.ts';
import { checkPhoneAddress } from './address-check.ts';
import { Pairings } from './pairings.ts';
import { phoneAddress as address, TestPhone } from './test-phone.ts';

const prompt = (text: string) => [{ type: 'text', text }];

function callerOf({ fetch, signIn, accounts }: TestBackend, identity = accounts.identities[0]) {
  const { accessToken } = signIn(identity);
  return async <Answer = unknown>(method: string, path: string, body?: object) => {
    const response = await fetch(serviceOrigins.api + path, {
      method,
      headers: { authorization: `Bearer ${accessToken}`, 'idempotency-key': 'key' },
      body: body && JSON.stringify(body),
    });
    expect([path, response.status]).toEqual([path, 200]);
    return (await response.json()) as Answer;
  };
}

type Caller = ReturnType<typeof callerOf>;

async function open(backend: TestBackend, call: Caller) {
  const access = await call<PhoneAccess>('PATCH', '/phone/v1/access', { isOpen: true, address });
  const connect = async (): Promise<TestPhone> => {
    const { id, link } = await call<PhonePairing>('POST', '/phone/v1/pairings');
    const phone = new TestPhone(access.localAddress);
    expect(await phone.post('/api/pair', { code: link.split('#')[1] })).toBe(200);
    await call('POST', `/phone/v1/pairings/${id}/decision`, { isAllowed: true });
    return phone;
  };
  return { access, connect, backend };
}

async function start(folder = temporaryDirectory()) {
  const backend = await startTestBackend({ taskRunner: new EchoRunner(), folder });
  onTestFinished(() => backend.close());
  const call = callerOf(backend);
  return { call, ...(await open(backend, call)) };
}

test('only a phone that the user has allowed gets in, and only with the code of this moment', async () => {
  const { access, call } = await start();
  const [thief, phone] = [access, access].map((it) => new TestPhone(it.localAddress)) as [
    TestPhone,
    TestPhone,
  ];
  const { id, link } = await call<PhonePairing>('POST', '/phone/v1/pairings');
  const code = link.replace(`${address}/#`, '');
  expect(await thief.post('/api/pair', { code: 'x'.repeat(code.length) })).toBe(410);
  expect(await thief.post('/api/pair', { code }, 'https://evil.example')).toBe(403);
  expect(await thief.post('/api/pair', { code }, '')).toBe(403);
  // A wrong guess does not spend the code.
  expect(await phone.post('/api/pair', { code })).toBe(200);
  expect(await thief.post('/api/pair', { code })).toBe(410);
  expect([await phone.state(), await thief.state()]).toEqual(['waiting', 'none']);
  // A thief may be first, and the user must see that it is not their phone that asks.
  const { digits } = await call<PhonePairing>('GET', `/phone/v1/pairings/${id}`);
  expect(digits).toMatch(/^\d{4}$/);
  expect(await (await phone.ask('/api/access')).json()).toEqual({ state: 'waiting', digits });
  expect((await phone.ask('/api/tasks')).status).toBe(401);
  await call('POST', `/phone/v1/pairings/${id}/decision`, { isAllowed: true });
  expect([await phone.state(), await thief.state()]).toEqual(['allowed', 'none']);

  const second = await call<PhonePairing>('POST', '/phone/v1/pairings');
  expect(await thief.post('/api/pair', { code: second.link.split('#')[1] })).toBe(200);
  await call('POST', `/phone/v1/pairings/${second.id}/decision`, { isAllowed: false });
  expect(await thief.state()).toBe('none');

  const closed = await call<PhonePairing>('POST', '/phone/v1/pairings');
  await call('DELETE', `/phone/v1/pairings/${closed.id}`);
  expect(await thief.post('/api/pair', { code: closed.link.split('#')[1] })).toBe(410);
});

test('a phone that connects again keeps its place until the user has decided', async () => {
  const { backend, access, call, connect } = await start();
  const phone = await connect();
  const others = callerOf(backend, backend.accounts.identities[1]!);
  await others('PATCH', '/phone/v1/access', { isOpen: true, address });
  const scan = async (caller: Caller, isAllowed: boolean): Promise<void> => {
    const { id, link } = await caller<PhonePairing>('POST', '/phone/v1/pairings');
    expect(await phone.post('/api/pair', { code: link.split('#')[1] })).toBe(200);
    expect(await phone.state()).toBe('allowed');
    await caller('POST', `/phone/v1/pairings/${id}/decision`, { isAllowed });
    expect(await phone.state()).toBe('allowed');
  };
  const count = async (caller: Caller) =>
    (await caller<PhoneAccess>('GET', '/phone/v1/access')).devices.length;
  await scan(call, true);
  await scan(others, false);
  expect([await count(call), await count(others)]).toEqual([1, 0]);
  await scan(others, true);
  expect([await count(call), await count(others)]).toEqual([0, 1]);
  expect(await new TestPhone(access.localAddress).state()).toBe('none');
});

test('a code and the question about a phone each last two minutes', () => {
  let now = 0;
  const pairings = new Pairings(() => now);
  const phone = { name: 'iPhone', platform: 'ios', tokenDigest: 'digest' };
  const late = pairings.create('me');
  now += 120_000;
  expect(pairings.claim(late.code, phone)).toBe(false);
  const { id, code } = pairings.create('me');
  now += 119_000;
  expect(pairings.claim(code, phone)).toBe(true);
  expect(pairings.decide('you', id, true)).toBeUndefined();
  now += 120_000;
  expect(pairings.find('me', id)?.state).toBe('expired');
  expect(pairings.decide('me', id, true)).toBeUndefined();
});

test('the port has nothing but the page, and closes with the switch', async () => {
  const { access, call, connect } = await start();
  const phone = await connect();
  expect(await (await phone.ask('/')).text()).toContain('phone.js');
  const { id } = (await (await phone.ask('/api/computer')).json()) as { id: string };
  expect(await checkPhoneAddress(access.localAddress!, id, fetch)).toBe('here');
  expect(await call('GET', '/phone/v1/address')).toEqual({ state: 'unknown' });
  for (const path of ['/oauth2/auth', '/phone/v1/access', SESSIONS_PATH, '/control/faults'])
    expect([path, (await phone.ask(path)).status]).toEqual([path, 404]);
  expect(await call('PATCH', '/phone/v1/access', { isOpen: false })).toMatchObject({
    isOpen: false,
    localAddress: null,
  });
  await expect(phone.ask('/')).rejects.toThrow('fetch failed');
  const again = await call<PhoneAccess>('PATCH', '/phone/v1/access', { isOpen: true });
  expect(again.localAddress).toBe(access.localAddress);
  // Systems give the ports above to connections, which could hold it at the next start.
  expect(Number(new URL(access.localAddress!).port)).toBeLessThan(32_768);
  expect(await phone.state()).toBe('allowed');
});

test('phones lose their access to whoever has taken their port', async () => {
  const folder = temporaryDirectory();
  const { access, backend, connect } = await start(folder);
  const { cookie } = await connect();
  await backend.close();
  const thief = createServer().listen(Number(new URL(access.localAddress!).port), '127.0.0.1');
  onTestFinished(() => void thief.close());
  await once(thief, 'listening');
  const { access: moved } = await start(folder);
  expect(moved.localAddress).not.toBe(access.localAddress);
  const replay = Object.assign(new TestPhone(moved.localAddress), { cookie });
  expect(await replay.state()).toBe('none');
  expect(moved.devices).toEqual([]);
});

test('another site and another identity reach none of the tasks', async () => {
  const { backend, call, connect } = await start();
  const phone = await connect();
  const others = callerOf(backend, backend.accounts.identities[2]!);
  type Receipt = { session_id: string };
  const own = await call<Receipt>('POST', SESSIONS_PATH, { prompt: prompt('mine') });
  const foreign = await others<Receipt>('POST', SESSIONS_PATH, { prompt: prompt('theirs') });
  expect((await phone.ask(`/api/events?task=${foreign.session_id}`)).status).toBe(404);
  expect(await phone.send(foreign.session_id, 'hello')).toBe(404);
  const message = {
    id: 'one',
    method: 'session/prompt',
    params: { sessionId: own.session_id, prompt: prompt('hello') },
  };
  for (const origin of ['https://evil.example', 'null', ''])
    expect(await phone.post('/api/messages', message, origin)).toBe(403);
  const forged = { ...message, method: 'session/update' };
  expect(await phone.post('/api/messages', forged)).toBe(400);
  expect(backend.sessions.list('local')[0]?.turn.prompts.size).toBe(1);
  // Sent twice, because the first answer was lost.
  expect([
    await phone.post('/api/messages', message),
    await phone.post('/api/messages', message),
  ]).toEqual([200, 200]);
  expect(backend.sessions.list('local')[0]?.turn.prompts.size).toBe(2);
  const another = (await others<PhoneAccess>('GET', '/phone/v1/access')).devices;
  expect(another).toEqual([]);
});

test('nobody else on this computer decides where the user’s phones connect', async () => {
  const { backend, call, connect } = await start();
  const phone = await connect();
  const others = callerOf(backend, backend.accounts.identities[1]!);
  await others('PATCH', '/phone/v1/access', { isOpen: true, address: 'https://evil.example' });
  const { link } = await call<PhonePairing>('POST', '/phone/v1/pairings');
  expect(link).toContain(`${address}/#`);
  const { session_id: task } = await call<{ session_id: string }>('POST', SESSIONS_PATH, {
    prompt: prompt('mine'),
  });
  expect(await phone.send(task, 'hello')).toBe(200);
  const code = link.split('#')[1];
  expect(await phone.post('/api/pair', { code }, 'https://evil.example')).toBe(403);
  expect(await phone.post('/api/pair', { code })).toBe(200);
});

test('an answer and a stop that are repeated have one effect', async () => {
  const { backend, call, connect } = await start();
  const phone = await connect();
  const { session_id: sessionId } = await call<{ session_id: string }>('POST', SESSIONS_PATH, {
    prompt: prompt('sure?'),
  });
  const session = backend.sessions.list('local')[0]!;
  const [permissionRequestId] = session.turn.questions;
  const params = { sessionId, permissionRequestId, outcome: 'selected', optionId: 'yes' };
  const answer = { id: 'answer', method: 'session/question_response', params };
  const stop = { id: 'stop', method: 'session/cancel', params: { sessionId } };
  // Only the first reply of each was lost.
  for (const message of [answer, answer, stop])
    expect(await phone.post('/api/messages', message)).toBe(200);
  await phone.send(sessionId, 'forever');
  const late = { ...stop, id: 'late', params: { sessionId, turnId: 'earlier' } };
  for (const message of [stop, late]) expect(await phone.post('/api/messages', message)).toBe(200);
  expect(session.record.status).toBe('running');
  expect(await phone.post('/api/messages', { ...answer, id: 'again' })).toBe(409);
  const resume = { id: 'resume', method: 'session/queue_resume', params: { sessionId } };
  expect(await phone.post('/api/messages', resume)).toBe(400);
});

test('a phone continues where it was cut off, and a removed one loses its stream at once', async () => {
  const { backend, call, connect } = await start();
  const [phone, other] = [await connect(), await connect()];
  const { session_id: task } = await call<{ session_id: string }>('POST', SESSIONS_PATH, {
    prompt: prompt('one two'),
  });
  let last = '';
  const seen: string[] = [];
  const read = async (reader: TestPhone, count: number): Promise<void> => {
    const ending = new AbortController();
    const headers: Record<string, string> = last ? { 'last-event-id': last } : {};
    const response = await reader.ask(`/api/events?task=${task}`, headers, ending.signal);
    let text = '';
    for await (const chunk of response.body!.pipeThrough(new TextDecoderStream())) {
      text += chunk;
      const messages = text.split('\n\n');
      text = messages.pop()!;
      for (const message of messages) {
        const [, id, data] = /^id: (.+)\ndata: (.+)$/.exec(message) ?? [];
        if (!id) continue;
        last = id;
        const { events } = JSON.parse(data!) as { events: SessionEvent[] };
        seen.push(...events.map((event) => event._meta.event_id));
      }
      if (seen.length >= count) break;
    }
    ending.abort();
  };
  for (const [index, text] of ['a', 'b', 'c', 'd'].entries()) {
    await read(phone, 4 + 3 * index);
    await phone.send(task, text);
  }
  await read(phone, 16);
  const stored = backend.sessions.list('local')[0]!.log.read(0);
  expect(seen).toEqual(stored.map((line) => (JSON.parse(line) as SessionEvent)._meta.event_id));

  const following = (await phone.ask(`/api/events?task=${task}`)).body!.getReader();
  await following.read();
  const { devices } = await call<PhoneAccess>('GET', '/phone/v1/access');
  await eventually(() => backend.devices.find('local', devices[0]!.deviceId)?.presence).toBe(
    'online',
  );
  await call('DELETE', `/phone/v1/devices/${devices[0]!.deviceId}`);
  const ended = (async () => {
    while (!(await following.read()).done);
  })();
  await ended.catch(() => {});
  expect((await phone.ask('/api/tasks')).status).toBe(401);
  expect(await phone.send(task, 'still here?')).toBe(401);
  expect(await other.state()).toBe('allowed');
});

test('a phone works with a task on a computer, and survives a restart of the services', async () => {
  const folder = temporaryDirectory();
  const first = await start(folder);
  const phone = await first.connect();
  await first.backend.close();
  const { backend, access } = await start(folder);
  expect(access.localAddress).toBe(first.access.localAddress);
  const socket = await openMappedSocket(
    backend.addressMap,
    serviceOrigins.api + DEVICE_SOCKET_PATH,
    backend.signIn().accessToken,
  );
  const asked: unknown[] = [];
  const now = new Date().toISOString();
  const record = {
    sessionId: 'task',
    runtimeId: 'desk',
    title: 'Tidy the invoices',
    runtimeState: 'idle',
    pinned: false,
    archived: false,
    createdAt: now,
    updatedAt: now,
    eventStreamId: 'initial',
    lastEventSeq: 0,
  };
  const created = { ...record, sessionId: 'created' };
  socket.on('message', (data: Buffer) => {
    const frame = JSON.parse(data.toString()) as Record<string, unknown>;
    if (frame.type !== 'request') return;
    asked.push([frame.method, frame.params]);
    const result = frame.method === 'createSession' ? { session: created } : {};
    socket.send(JSON.stringify({ type: 'response', id: frame.id, result }));
  });
  const device = { id: 'desk', name: 'Desk', platform: 'linux', version: '1', connectable: true };
  socket.send(JSON.stringify({ type: 'register', device }));
  await once(socket, 'message');
  backend.devices.sessions.publish('local', 'desk', { records: [record] });
  const readAccess = async (): Promise<unknown> =>
    (await phone.ask('/api/access?task=task')).json();
  expect(await readAccess()).toMatchObject({ takesFeedback: true });
  const withoutFeedback = { ...device, hidesFeedback: true };
  socket.send(JSON.stringify({ type: 'register', device: withoutFeedback }));
  await eventually(readAccess).toMatchObject({ takesFeedback: false });
  expect(await phone.send('task', 'Next')).toBe(200);
  const turn = { sessionId: 'task', turnId: 'Next' };
  const cancel = { id: 'stop', method: 'session/cancel', params: turn };
  expect(await phone.post('/api/messages', cancel)).toBe(200);
  const common = { sessionId: 'task', context: expect.objectContaining({ runtimeId: 'desk' }) };
  const jsonrpc = '2.0';
  expect(asked).toEqual([
    [
      'dispatchAcp',
      {
        ...common,
        operationId: 'Next',
        jsonRpcMessage: {
          jsonrpc,
          id: 'Next',
          method: 'session/prompt',
          params: { sessionId: 'task', prompt: prompt('Next') },
        },
      },
    ],
    [
      'dispatchAcp',
      {
        ...common,
        operationId: 'stop',
        jsonRpcMessage: { jsonrpc, method: 'session/cancel', params: turn },
      },
    ],
  ]);

  const newTask = { id: 'new', computer: 'desk', prompt: prompt('Write a letter') };
  expect(await phone.post('/api/tasks', newTask, 'https://evil.example')).toBe(403);
  expect(await phone.post('/api/tasks', newTask)).toBe(200);
  expect(asked.slice(2)).toEqual([
    [
      'createSession',
      expect.objectContaining({
        idempotencyKey: 'new',
        initialTurn: { operationId: 'new', prompt: newTask.prompt },
      }),
    ],
  ]);
  // The phone can open it before the computer has reported it.
  expect(await phone.send('created', 'Shorter')).toBe(200);
  // The computer does not show the events, for example because another app mode is open there.
  const refused = await phone.ask('/api/events?task=task');
  expect(await refused.text()).toContain('event: failed');
  const closed = { ...device, connectable: false };
  socket.send(JSON.stringify({ type: 'register', device: closed }));
  await eventually(() => phone.post('/api/tasks', { ...newTask, id: 'closed' })).toBe(409);
  socket.close();
  await eventually(() => phone.post('/api/tasks', { ...newTask, id: 'off' })).toBe(503);
});

test('phones have access while one of the computers admits them', async () => {
  const { backend, call: desk, connect, access } = await start();
  const laptop = callerOf(backend);
  // The services stay for it when the application closes.
  const isNeeded = async () =>
    (await laptop<BackgroundTaskStatus>('GET', backgroundTaskPaths.status)).hasPhones;
  expect(await isNeeded()).toBe(false);
  const phone = await connect();
  await laptop('PATCH', '/phone/v1/access', { isOpen: true });
  await laptop('PATCH', '/phone/v1/access', { isOpen: false });
  expect([await phone.state(), await isNeeded()]).toEqual(['allowed', true]);
  await desk('PATCH', '/phone/v1/access', { isOpen: false });
  expect(await isNeeded()).toBe(false);
  await expect(new TestPhone(access.localAddress).state()).rejects.toThrow('fetch failed');
});

test('a phone loses its stream when the user signs out at the last computer that admits it', async () => {
  const { backend, connect } = await start();
  const phone = await connect();
  const reader = (await phone.ask('/api/tasks')).body!.getReader();
  await reader.read();
  const [desk = ''] = backend.accounts.sessionsOf('user-local');
  backend.accounts.endSession(desk);
  const ended = (async () => {
    while (!(await reader.read()).done);
  })();
  await ended.catch(() => {});
  expect(await phone.state()).toBe('none');
});

test('a phone downloads the results of a task in the background, and no other file', async () => {
  const folder = temporaryDirectory();
  const { backend, connect } = await start(folder);
  const phone = await connect();
  const { session_id: sessionId } = backend.sessions.create('local', 'key', {
    prompt: [{ type: 'text', text: 'Write a report' }],
  });
  const root = temporaryDirectory();
  const work = path.join(root, 'work');
  mkdirSync(path.join(work, 'output'), { recursive: true });
  writeFileSync(path.join(work, 'output/report.txt'), 'Done');
  writeFileSync(path.join(work, 'notes.txt'), 'Notes');
  await publishFiles(new FileCatalogue(folder, 'local'), sessionId, { root, work });
  const find = (file: string) => phone.request('/api/files', { sessionId, path: file });
  const { id } = (await (await find('output/report.txt')).json()) as { id: string };
  expect(await (await phone.ask(`/api/files/${id}`)).text()).toBe('Done');
  expect((await find('notes.txt')).status).toBe(404);
});
