import { once } from 'node:events';
import { appendFileSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { WebSocket } from 'ws';
import * as z from 'zod';
import {
  CHAT_SOCKET_PATH,
  CLOSE_CODE,
  type Frame,
  eventsPageSchema,
  frameSchema,
  joinAnswerSchema,
  NOTIFY_SOCKET_PATH,
  type SessionEvent,
  sessionEventSchema,
  sessionItemSchema,
  SESSIONS_PATH,
} from '#shared/cloud-sessions/protocol.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { writePrivateFile } from '../core/private-file.ts';
import type { ServicesOptions } from '../services.ts';
import { openMappedSocket, startTestBackend, type TestBackend } from '../test-backend.ts';
import type { SessionHeartbeat } from './session-sockets.ts';
import { EchoRunner, update } from './test-runner.ts';

const text = (value: string) => [{ type: 'text', text: value }];
async function open(options: Partial<ServicesOptions> = {}) {
  const runner = new EchoRunner();
  const backend = await startTestBackend({ taskRunner: runner, ...options });
  onTestFinished(() => backend.close());
  const { accessToken } = backend.signIn();
  return { backend, runner, accessToken, call: callerOf(backend, accessToken) };
}

function callerOf({ fetch }: TestBackend, accessToken: string) {
  return async (method: string, target: string, body?: unknown, key = '') => {
    const response = await fetch(serviceOrigins.api + target, {
      method,
      headers: { authorization: `Bearer ${accessToken}`, 'idempotency-key': key },
      body: body === undefined ? undefined : JSON.stringify(body),
    });
    return { status: response.status, body: (await response.json()) as Record<string, unknown> };
  };
}

/** Follows sessions over one connection after the other. */
class Reader {
  readonly events: SessionEvent[] = [];
  readonly notifications: Frame['payload'][] = [];
  socket!: WebSocket;
  readonly #backend: TestBackend;
  readonly #accessToken: string;
  readonly #waiting = new Map<number, (answer: Frame['payload']) => void>();
  #lastId = 0;

  constructor(backend: TestBackend, accessToken: string) {
    this.#backend = backend;
    this.#accessToken = accessToken;
  }

  async connect(socketPath = CHAT_SOCKET_PATH): Promise<this> {
    const address = serviceOrigins.api + socketPath;
    this.socket = await openMappedSocket(this.#backend.addressMap, address, this.#accessToken);
    this.socket.on('message', (data: Buffer) => {
      const { payload } = frameSchema.parse(JSON.parse(data.toString()));
      const event = sessionEventSchema.safeParse(payload).data;
      if (event) this.events.push(event);
      else if (payload.method) this.notifications.push(payload);
      else this.#waiting.get(Number(payload.id))?.(payload);
    });
    return this;
  }

  request(method: string, params: object): Promise<Frame['payload']> {
    const id = ++this.#lastId;
    this.socket.send(
      JSON.stringify({ type: 'data', payload: { jsonrpc: '2.0', id, method, params } }),
    );
    return new Promise((resolve) => this.#waiting.set(id, resolve));
  }

  async join(sessionId: string) {
    const afterSeqId = this.events.at(-1)?._meta.seq_id ?? 0;
    const { result } = await this.request('session/join', { sessionId, afterSeqId });
    return joinAnswerSchema.parse(result);
  }

  get positions(): number[] {
    return this.events.map(({ _meta }) => _meta.seq_id);
  }
}

const upTo = (last: number): number[] => Array.from({ length: last }, (_, index) => index + 1);

test('a task answers, and every reader gets each event once although connections are cut', async () => {
  const { backend, call, accessToken } = await open();
  const { body: receipt } = await call('POST', SESSIONS_PATH, { prompt: text('one two') }, 'k1');
  const sessionId = receipt.session_id as string;
  const { log } = backend.sessions.require('local', sessionId);
  const readers = [new Reader(backend, accessToken), new Reader(backend, accessToken)];
  for (let round = 0; round < 5; round++) {
    for (const reader of readers) await (await reader.connect()).join(sessionId);
    const prompt = { prompt: text('a b c') };
    const accepted = call('POST', `${SESSIONS_PATH}/${sessionId}/prompts`, prompt, `p${round}`);
    await eventually(() => readers[0]!.positions.length).toBeGreaterThan(4 + round * 4);
    // Some of the events may be on their way.
    backend.sockets.cut();
    expect(await accepted).toMatchObject({ status: 200 });
  }
  expect(log.lastSeqId).toBe(4 + 5 * 5);
  for (const reader of readers) {
    expect((await (await reader.connect()).join(sessionId)).lastSeqId).toBe(log.lastSeqId);
    await eventually(() => reader.positions).toEqual(upTo(log.lastSeqId));
  }
  const { body: history } = await call('GET', `${SESSIONS_PATH}/${sessionId}/events`);
  const { events, next_cursor: cursor } = eventsPageSchema.parse(history);
  expect(cursor).toBeNull();
  // The chunks of an answer arrive as one.
  expect(events[1]).toMatchObject({
    params: { sessionId, update: { content: { text: 'onetwo' }, _meta: { assembled: true } } },
    _meta: { seq_id: 2, seq_ids: [2, 3], turn_id: 'k1' },
  });
});

test('a repeated create and a repeated prompt have no further effect', async () => {
  const { call, runner } = await open();
  const create = () => call('POST', SESSIONS_PATH, { prompt: text('hello') }, 'k1');
  const [first, second] = await Promise.all([create(), create()]);
  expect(second).toEqual(first);
  const prompts = `${SESSIONS_PATH}/${String(first.body.session_id)}/prompts`;
  const prompt = (key: string, words: string) =>
    call('POST', prompts, { prompt: text(words) }, key);
  expect(await prompt('k2', 'forever')).toEqual(await prompt('k2', 'forever'));
  expect(await prompt('k3', 'more')).toMatchObject({ status: 409, body: { code: 'SESSION_BUSY' } });
  expect(await prompt('', 'more')).toMatchObject({ status: 400 });
  expect(runner.prompts).toEqual(['k1', 'k2']);
  expect((await call('GET', SESSIONS_PATH)).body).toMatchObject({ total: 1 });
});

test('a question waits until somebody answers it, once', async () => {
  const { backend, accessToken, call } = await open();
  const watcher = await new Reader(backend, accessToken).connect(NOTIFY_SOCKET_PATH);
  const reader = await new Reader(backend, accessToken).connect();
  const { body } = await call('POST', SESSIONS_PATH, { prompt: text('May I?') }, 'k1');
  const sessionId = body.session_id as string;
  const readItem = async () =>
    sessionItemSchema.parse((await call('GET', `${SESSIONS_PATH}/${sessionId}`)).body);
  expect(await reader.join(sessionId)).toMatchObject({ sessionStatus: 'action_required' });
  expect(await readItem()).toMatchObject({ name: 'May I?', unread_count: 1 });
  const answer = {
    sessionId,
    permissionRequestId: `${sessionId}:k1`,
    outcome: 'selected',
    optionId: 'allow',
  };
  expect(await reader.request('session/question_response', answer)).toMatchObject({ result: {} });
  expect(await reader.request('session/question_response', answer)).toMatchObject({
    error: { data: { code: 'QUESTION_CLOSED' } },
  });
  await eventually(() => reader.events.at(-1)).toMatchObject({ id: 'k1', result: {} });
  expect(await readItem()).toMatchObject({ session_status: 'idle', unread_count: 2 });
  await call('POST', '/api/sessions/read-batch', { session_ids: [sessionId] });
  expect((await call('GET', '/api/sessions/unread')).body).toMatchObject({ items: [] });
  const statuses = () =>
    watcher.notifications.flatMap(({ params }) => params?.sessionStatus ?? params?.reason ?? []);
  await eventually(statuses).toEqual([
    'created',
    'running',
    'action_required',
    'running',
    'idle',
    'read',
  ]);
});

test('tasks are listed, renamed, pinned, stopped and deleted', async () => {
  const { backend, accessToken, call } = await open();
  const create = async (name: string, more = {}) => {
    const { body } = await call('POST', SESSIONS_PATH, { prompt: text(name), ...more }, name);
    return String(body.session_id);
  };
  const [first, second] = [await create('forever'), await create('two')];
  const scheduled = await create('three', { scheduler_task_id: 'daily' });
  const namesOf = async (query: string) => {
    const { body } = await call('GET', SESSIONS_PATH + query);
    return z
      .object({ items: z.array(sessionItemSchema) })
      .parse(body)
      .items.map(({ name }) => name);
  };
  await call('PATCH', `${SESSIONS_PATH}/${first}`, { name: 'one' });
  await call('PATCH', `${SESSIONS_PATH}/${second}/pin`, { pinned: true });
  expect(await namesOf('')).toEqual(['three', 'two', 'one']);
  expect(await namesOf('?offset=1&limit=1')).toEqual(['two']);
  expect(await namesOf('/feed?section=pinned')).toEqual(['two']);
  expect(await namesOf('/feed?section=recent')).toEqual(['three', 'one']);

  const reader = await new Reader(backend, accessToken).connect();
  expect(await reader.join(first)).toMatchObject({ sessionStatus: 'running' });
  await reader.request('session/cancel', { sessionId: first });
  await eventually(() => reader.events.at(-1)).toMatchObject({
    result: { stopReason: 'cancelled' },
  });
  await call('DELETE', `${SESSIONS_PATH}/scheduler-groups/daily`);
  await call('DELETE', `${SESSIONS_PATH}/${first}`);
  const session_ids = [first, second, scheduled, second];
  expect((await call('POST', `${SESSIONS_PATH}/batch/names`, { session_ids })).body).toEqual({
    items: [{ session_id: second, name: 'two' }],
  });
});

test('a history comes in pages, and a task that a restart has interrupted goes on', async () => {
  const folder = temporaryDirectory();
  const first = await open({ folder });
  const { body } = await first.call('POST', SESSIONS_PATH, { prompt: text('forever') }, 'k1');
  const target = `${SESSIONS_PATH}/${String(body.session_id)}`;
  await first.backend.close();
  const { call } = await open({ folder });
  await call('POST', `${target}/prompts`, { prompt: text('one two three') }, 'k2');
  const events: SessionEvent[] = [];
  for (let cursor: string | null = '0'; cursor !== null;) {
    const page = await call('GET', `${target}/events?cursor=${cursor}&limit=2`);
    const parsed = eventsPageSchema.parse(page.body);
    expect(parsed.events.length).toBeLessThanOrEqual(2);
    events.push(...parsed.events);
    cursor = parsed.next_cursor;
  }
  expect(events).toMatchObject([
    { id: 'k1', method: 'session/prompt' },
    { id: 'k1', error: { message: 'interrupted' } },
    { id: 'k2', method: 'session/prompt' },
    { params: { update: { content: { text: 'onetwothree' } } }, _meta: { seq_ids: [4, 5, 6] } },
    { id: 'k2', result: { stopReason: 'end_turn' } },
  ]);
});

test('a task whose runner fails ends with the reason', async () => {
  const { backend, call } = await open();
  const { body } = await call('POST', SESSIONS_PATH, { prompt: text('fail') }, 'k1');
  const { log, status } = backend.sessions.require('local', body.session_id as string);
  expect(log.read(0).map((line) => JSON.parse(line) as SessionEvent)).toMatchObject([
    { method: 'session/prompt' },
    { id: 'k1', error: { message: 'No sandbox' } },
  ]);
  expect(status).toBe('error');
});

test('another user sees nothing, and strangers are refused', async () => {
  const { backend, call, accessToken } = await open();
  const { body } = await call('POST', SESSIONS_PATH, { prompt: text('secret') }, 'k1');
  const sessionId = body.session_id as string;
  const robin = backend.accounts.identities.find(({ id }) => id === 'robin');
  const { accessToken: otherToken } = backend.signIn(robin);
  const other = callerOf(backend, otherToken);
  for (const [method, target] of [
    ['GET', `${SESSIONS_PATH}/${sessionId}`],
    ['GET', `${SESSIONS_PATH}/${sessionId}/events`],
    ['DELETE', `${SESSIONS_PATH}/${sessionId}`],
  ] as const)
    expect(await other(method, target)).toMatchObject({ status: 404 });
  expect((await other('GET', SESSIONS_PATH)).body).toMatchObject({ items: [], total: 0 });
  const reader = await new Reader(backend, otherToken).connect();
  expect(await reader.request('session/join', { sessionId })).toMatchObject({
    error: { data: { code: 'SESSION_NOT_FOUND' } },
  });
  const address = serviceOrigins.api + CHAT_SOCKET_PATH;
  await expect(openMappedSocket(backend.addressMap, address, 'guess')).rejects.toThrow('401');
  const map = { ...backend.addressMap, clientIdentity: '' };
  await expect(openMappedSocket(map, address, accessToken)).rejects.toThrow('certificate required');
});

/** Ends all writes after the first `count`, as a killed process does. */
function killedAfter(count: number) {
  let left = count;
  const guard =
    (write: (file: string, content: string) => void) => (file: string, content: string) => {
      if (left-- <= 0) throw new Error('killed');
      write(file, content);
    };
  return {
    files: { append: guard(appendFileSync), replace: guard(writePrivateFile) },
    isKilled: () => left < 0,
  };
}

test('a kill between any two writes loses no accepted prompt, runs none twice and leaves no open turn', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  for (let count = 0, isKilled = true; isKilled; count++) {
    const folder = temporaryDirectory();
    const kill = killedAfter(count);
    const killed = new EchoRunner();
    const first = await startTestBackend({
      folder,
      taskRunner: killed,
      sessionFiles: kill.files,
    });
    const create = (backend: TestBackend) =>
      backend.sessions.create('local', 'k1', { prompt: [{ type: 'text', text: 'one two' }] });
    let accepted: string | undefined;
    try {
      accepted = create(first).session_id;
    } catch {
      // The client has no answer, so it asks again.
    }
    await first.close();
    isKilled = kill.isKilled();

    const runner = new EchoRunner();
    const second = await startTestBackend({ folder, taskRunner: runner });
    const { session_id: id } = create(second);
    expect(id).toBe(accepted ?? id);
    const { log, record } = second.sessions.require('local', id);
    const events = log.read(0).map((line) => JSON.parse(line) as SessionEvent);
    expect(events.filter(({ method }) => method === 'session/prompt')).toHaveLength(1);
    expect(events.filter((event) => event.id === 'k1' && !event.method)).toHaveLength(1);
    expect(events.map(({ _meta }) => _meta.seq_id)).toEqual(upTo(events.length));
    expect(['idle', 'error']).toContain(record.status);
    expect([...killed.prompts, ...runner.prompts]).toEqual(['k1']);
    expect(readdirSync(path.join(folder, 'sessions'))).toEqual([id]);
    await second.close();
  }
});

test('a torn last line is cut, and the log goes on after it', async () => {
  const folder = temporaryDirectory();
  const first = await open({ folder });
  const { body } = await first.call('POST', SESSIONS_PATH, { prompt: text('one') }, 'k1');
  const sessionId = body.session_id as string;
  await first.backend.close();
  const file = path.join(folder, 'sessions', sessionId, 'events.jsonl');
  const whole = readFileSync(file);
  for (const tail of ['{"jsonrpc":"2.0","meth', '\0\0\0\0\n\0\0']) {
    writeFileSync(file, Buffer.concat([whole, Buffer.from(tail)]));
    const { backend } = await open({ folder });
    const session = backend.sessions.require('local', sessionId);
    session.append(update('plan', 'é'));
    expect(session.log.read(2).map((line) => JSON.parse(line) as SessionEvent)).toMatchObject([
      { id: 'k1', _meta: { seq_id: 3 } },
      { params: { update: { sessionUpdate: 'plan' } }, _meta: { seq_id: 4 } },
    ]);
    await backend.close();
  }
});

test('a message larger than a frame is cut', async () => {
  const { backend, call, accessToken } = await open();
  const { body } = await call('POST', SESSIONS_PATH, { prompt: text('one') }, 'k1');
  const sessionId = body.session_id as string;
  backend.sessions
    .require('local', sessionId)
    .append(update('tool_call_update', '漢'.repeat(2 ** 20)));
  const reader = await new Reader(backend, accessToken).connect();
  expect(await reader.join(sessionId)).toMatchObject({ lastSeqId: 4 });
  await eventually(() => reader.positions).toEqual(upTo(4));
});

test('a full disk refuses a prompt, leaves the log whole and stops no start', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const folder = temporaryDirectory();
  let isFull = false;
  const append = (file: string, content: string): void => {
    appendFileSync(file, isFull ? content.slice(0, 20) : content);
    if (isFull) throw Object.assign(new Error('No space left'), { code: 'ENOSPC' });
  };
  const options = { folder, sessionFiles: { append, replace: writePrivateFile } };
  const { backend, call } = await open(options);
  const { body } = await call('POST', SESSIONS_PATH, { prompt: text('one') }, 'k1');
  const target = `${SESSIONS_PATH}/${String(body.session_id)}`;
  const prompt = () => call('POST', `${target}/prompts`, { prompt: text('two') }, 'k2');
  isFull = true;
  expect(await prompt()).toEqual({ status: 507, body: { code: 'STORAGE_FULL' } });
  isFull = false;
  expect(await prompt()).toMatchObject({ status: 200 });
  const { events } = eventsPageSchema.parse((await call('GET', `${target}/events`)).body);
  expect(events.map(({ _meta }) => _meta.seq_id)).toEqual(upTo(6));

  await call('POST', `${target}/prompts`, { prompt: text('forever') }, 'k3');
  await backend.close();
  isFull = true;
  const { call: callAgain } = await open(options);
  expect(await callAgain('POST', SESSIONS_PATH, { prompt: text('new') }, 'k4')).toMatchObject({
    status: 507,
  });
  expect((await callAgain('GET', SESSIONS_PATH)).body).toMatchObject({ total: 1 });
  isFull = false;
  const next = await callAgain('POST', `${target}/prompts`, { prompt: text('four') }, 'k5');
  expect(next).toMatchObject({ status: 200 });
});

test('a connection ends with its token, with the service, and when its client is silent', async () => {
  const connect = async (sessionHeartbeat: SessionHeartbeat) => {
    const { backend, accessToken } = await open({ sessionHeartbeat });
    const { socket } = await new Reader(backend, accessToken).connect();
    return { backend, closed: once(socket, 'close').then(([code]) => code as number) };
  };
  const signedOut = await connect({ pingIntervalMs: 20 });
  signedOut.backend.accounts.expireTokens();
  expect(await signedOut.closed).toBe(CLOSE_CODE.TOKEN_EXPIRED);
  const restarted = await connect({});
  await restarted.backend.close();
  expect(await restarted.closed).toBe(CLOSE_CODE.SERVER_RESTART);
  const silent = await connect({ pingIntervalMs: 20, pongTimeoutMs: 1 });
  expect(await silent.closed).toBe(1006);
});
