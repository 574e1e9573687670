import { expect, onTestFinished, test, vi } from 'vitest';
import { NuvikWorkApiSession, type TokenSource } from '#main/auth/api/api-session.ts';
import { EchoRunner } from '#services/local-backend/sessions/test-runner.ts';
import { startTestBackend } from '#services/local-backend/test-backend.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { addressMapVariable } from '#shared/address-map.ts';
import {
  CHAT_SOCKET_PATH,
  type PromptBlock,
  type SessionItem,
} from '#shared/cloud-sessions/protocol.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { eventually } from '#test/eventually.ts';
import type { CloudScopeSnapshot } from './cloud-context.ts';
import { CloudSessionManager } from './cloud-session-manager.ts';
import { MemorySessionCache } from './session-cache.ts';
import {
  createCloudSessionSource,
  type SessionPage,
  type SessionSource,
} from './session-source.ts';

const text = (value: string): PromptBlock[] => [{ type: 'text', text: value }];
const scope = { runtimeId: 'test', generation: 1 };

async function setUp({ staleToken = false } = {}) {
  const backend = await startTestBackend({ taskRunner: new EchoRunner() });
  onTestFinished(() => backend.close());
  vi.stubEnv(addressMapVariable, backend.addressMapFile);
  onTestFinished(() => void vi.unstubAllEnvs());
  const { accessToken } = backend.signIn();
  const accounts: TokenSource = {
    ensureFreshAccessToken: async () => accessToken,
    recoverAccessTokenFromUnauthorized: async () => accessToken,
  };
  const current: CloudScopeSnapshot = { ready: true, scope };
  const changed = new Emitter<CloudScopeSnapshot>();
  const changeIdentity = (): void => {
    current.scope = { ...scope, generation: 2 };
    changed.emit(current);
  };
  const lease = { token: staleToken ? 'expired' : accessToken, identityKey: 'local', scope };
  const source = createCloudSessionSource({
    id: 'cloud',
    apiBaseUrl: serviceOrigins.api,
    wsUrl: serviceOrigins.api.replace('https:', 'wss:') + CHAT_SOCKET_PATH,
    scope,
    context: {
      acquireCredential: async () => ({ kind: 'ready', lease }),
      getScopeSnapshot: () => current,
      subscribeContext: changed.on,
    },
    accounts,
    reconnect: { baseDelay: 1, maxDelay: 20 },
    createSession: (config) =>
      new NuvikWorkApiSession({
        config,
        fetchImpl: backend.fetch,
        resolveAuthManager: () => accounts,
      }),
  });
  let lastKey = 0;
  const create = (words: string): string =>
    backend.sessions.create('local', `k${++lastKey}`, { prompt: text(words) }).session_id;
  return { backend, create, changeIdentity, manager: createManager(source), source };
}

function createManager(...sources: SessionSource[]): CloudSessionManager {
  const cache = new MemorySessionCache();
  const defaultSourceId = sources[0]!.id;
  const manager = new CloudSessionManager({ sources, defaultSourceId, cache, log });
  onTestFinished(() => manager.dispose());
  return manager;
}

const wordsOf = ({ events }: CloudSessionManager): string =>
  events.map(({ update }) => (update?.content as { text?: string })?.text ?? '').join('');
const positionsOf = ({ events }: CloudSessionManager): number[] =>
  events.flatMap(({ seqIds }) => seqIds);
const upTo = (last: number): number[] => Array.from({ length: last }, (_, index) => index + 1);

test('history and live events make one list, although the connection is cut again and again', async () => {
  const { backend, create, manager } = await setUp({ staleToken: true });
  const sessionId = create('one two');
  const { log: sessionLog } = backend.sessions.require('local', sessionId);
  await manager.loadSession(sessionId);
  expect(manager.sessionPhase).toBe('live');
  expect(manager.events[1]).toMatchObject({ seqIds: [2, 3], isAssembled: true, source: 'http' });
  for (let round = 0; round < 8; round++) {
    await eventually(() => manager.sessionPhase).toBe('live');
    backend.sessions.prompt('local', sessionId, `p${round}`, text('a b c'));
    // Some of the events may be on their way.
    if (round % 2) await manager.requestSessionData('unknown').catch(() => {});
    backend.sockets.cut();
  }
  await eventually(() => positionsOf(manager)).toEqual(upTo(4 + 8 * 5));
  expect(sessionLog.lastSeqId).toBe(4 + 8 * 5);
  expect(wordsOf(manager)).toBe(`onetwo${'abc'.repeat(8)}`);
  expect(manager.sessionStatus).toBe('idle');
});

test('only the session that was joined last is followed', async () => {
  const { backend, create, manager } = await setUp();
  const [first, second] = [create('one?'), create('two')];
  const { turn } = backend.sessions.require('local', first);
  const joined: string[] = [];
  manager.on('session_joined', (ref) => joined.push(ref.sessionId));
  manager.on('session_ended', (end) => joined.push(end.reason));
  const overtaken = manager.loadSession(second);
  const loaded = manager.loadSession(first);
  await expect(overtaken).rejects.toThrow('loadSession superseded');
  await loaded;
  expect(manager.sessionStatus).toBe('action_required');
  const answer = { permissionRequestId: [...turn.questions][0]!, outcome: 'selected' } as const;
  const heard = new Set<string>();
  manager.on('event', (event) => heard.add(event.session_id));
  const switched = manager.loadSession(second);
  // These events are on their way when the session is left.
  backend.sessions.answer('local', first, answer.permissionRequestId, answer);
  await switched;
  backend.sessions.prompt('local', first, 'late', text('x '.repeat(20)));
  await manager.prompt('p1', text('a b'));
  await manager.prompt('p1', text('a b'));
  await eventually(() => positionsOf(manager)).toEqual(upTo(7));
  expect(wordsOf(manager)).toBe('twoab');
  expect([...heard]).toEqual([second]);
  await expect(manager.answerQuestion(answer)).rejects.toMatchObject({
    data: { code: 'QUESTION_CLOSED' },
  });
  await manager.prompt('p2', text('forever'));
  await eventually(() => manager.sessionStatus).toBe('running');
  await manager.cancelTurn();
  await eventually(() => manager.sessionStatus).toBe('idle');
  const [early, late] = [manager.leaveSession(), manager.leaveSession()];
  await expect(early).rejects.toThrow('leaveSession superseded');
  await late;
  expect(joined).toEqual([first, second, 'left']);
  expect([manager.sessionPhase, manager.currentSessionId]).toEqual(['connected', null]);
  await expect(manager.cancelTurn()).rejects.toThrow('No session is joined');
});

test('a session whose log was replaced is read again, and one that was deleted ends', async () => {
  const { backend, create, manager } = await setUp();
  const sessionId = create('one two');
  await manager.loadSession(sessionId);
  const outdated: string[] = [];
  manager.on('event:superseded', (ids) => outdated.push(...ids));
  const session = backend.sessions.require('local', sessionId);
  session.update({ eventStreamId: 'restored' });
  backend.sockets.cut();
  await eventually(() => manager.events.length).toBe(4);
  expect(outdated).toHaveLength(3);
  expect(positionsOf(manager)).toEqual(upTo(4));

  const ended = new Promise((resolve) => manager.on('session_ended', resolve));
  await backend.fetch(`${serviceOrigins.api}/api/chat-sessions/${sessionId}`, {
    method: 'DELETE',
    headers: { authorization: `Bearer ${backend.signIn().accessToken}` },
  });
  backend.sockets.cut();
  expect(await ended).toEqual({ sessionId, reason: 'disconnected' });
  await expect(manager.loadSession(sessionId)).rejects.toMatchObject({ status: 404 });
  await eventually(() => manager.sessionPhase).toBe('connected');
});

test('a session that is opened again continues with what is known', async () => {
  const { backend, create, manager } = await setUp();
  const sessionId = create('one two');
  const opened: number[][] = [];
  manager.on('event:batch', (events) => opened.push(events.flatMap(({ seqIds }) => seqIds)));
  await manager.loadSession(sessionId);
  await manager.leaveSession();
  backend.sessions.prompt('local', sessionId, 'p1', text('three'));
  await manager.loadSession(sessionId);
  expect(opened).toEqual([upTo(4), upTo(4), [5, 6, 7]]);
  expect(positionsOf(manager)).toEqual(upTo(7));
  expect(wordsOf(manager)).toBe('onetwothree');
});

test('a session ends with the identity that it was joined for', async () => {
  const { changeIdentity, create, manager } = await setUp();
  const sessionId = create('one');
  await manager.loadSession(sessionId);
  changeIdentity();
  expect([manager.currentSessionId, manager.sessionPhase]).toEqual([null, 'idle']);
  const stale = { code: 'STALE_CONTEXT' };
  await expect(manager.listSessions()).rejects.toMatchObject(stale);
  await expect(manager.loadSession(sessionId)).rejects.toMatchObject(stale);
});

test('sessions are listed with their references, in pages', async () => {
  const { create, manager } = await setUp();
  const ids = ['one', 'two', 'three'].map(create);
  const first = await manager.listSessions({ limit: 2 });
  expect(first).toMatchObject({ total: 3, nextCursor: '2', stale: false });
  const { items } = await manager.listAllSessions({ limit: 2 });
  expect(items.map(({ ref }) => ref.sessionId).sort()).toEqual(ids.sort());
  expect(items[0]!.ref).toMatchObject({ sourceId: 'cloud' });
});

/** A source with these pages of sessions, and the connection of another one. */
function withPages(source: SessionSource, pages: Record<string, { ids: string[]; next?: string }>) {
  const read = vi.fn<(cursor: string) => void>();
  const markRead = vi.fn<() => Promise<unknown>>().mockResolvedValue({ status: 'ok' });
  const listed: SessionSource = {
    id: 'pages',
    createTransports(logger) {
      const transports = source.createTransports(logger);
      const listSessions = async ({ cursor = '' }): Promise<SessionPage> => {
        read(cursor);
        const { ids, next } = pages[cursor]!;
        const items = ids.map((id) => ({ id, name: cursor }) as SessionItem);
        return { items, nextCursor: next };
      };
      return {
        ...transports,
        session: { ...transports.session, listSessions },
        remoteUnread: { markRead },
      };
    },
  };
  return { manager: createManager(listed, source), read, markRead };
}

test('a list takes each session once, ends with a repeated cursor, and knows when it is outdated', async () => {
  const { source } = await setUp();
  const { manager, read, markRead } = withPages(source, {
    '': { ids: ['a', 'b'], next: '2' },
    2: { ids: ['b', 'c'] },
    loop: { ids: [], next: 'loop' },
  });
  const { items } = await manager.listAllSessions();
  expect(items.map(({ id, name }) => id + name)).toEqual(['a', 'b2', 'c2']);
  await expect(manager.listAllSessions({ cursor: 'loop' })).rejects.toThrow(
    'Session list pagination returned a repeated cursor',
  );
  const mark = { device_id: 'd', session_id: 'a', event_stream_id: 'e', revision: 1 };
  await expect(manager.markRemoteRead(mark, { deviceId: 'd' })).rejects.toThrow('explicit request');
  expect(markRead).not.toHaveBeenCalled();
  await expect(manager.markRemoteRead(mark, { sourceId: 'cloud' })).rejects.toMatchObject({
    code: 'CAPABILITY_UNAVAILABLE',
  });
  const marked = manager.markRemoteRead(mark);
  read.mockImplementationOnce(() => void marked);
  const [page] = await Promise.all([manager.listSessions(), marked]);
  expect(page.stale).toBe(true);
});

test.each([
  [' ', undefined, 'Session ID must not be empty'],
  [{ sourceId: 'other', sessionId: 's' }, undefined, 'Unknown SessionSource: other'],
  [
    { sourceId: 'cloud', sessionId: 's', deviceId: 'a' },
    { deviceId: 'b' },
    'Conflicting session device targets',
  ],
  [
    { sourceId: 'cloud', sessionId: 's', eventStreamId: 'e' },
    undefined,
    'eventStreamId requires deviceId',
  ],
])('refuses the session %j of %j', async (session, target, message) => {
  const { manager } = await setUp();
  await expect(manager.loadSession(session, target)).rejects.toThrow(message);
});

test('a session on a computer that has replaced its history is read again', async () => {
  const { create, source } = await setUp();
  const sessionId = create('one two');
  const joined: unknown[] = [];
  const manager = createManager({
    id: 'cloud',
    createTransports(logger) {
      const transports = source.createTransports(logger);
      const { chat } = transports;
      const join = chat.join.bind(chat);
      // The service speaks only for sessions in the cloud.
      chat.join = async (params, ...rest) => {
        joined.push(params.eventStreamId);
        const { answer, binding } = await join(params, ...rest);
        return { answer: { ...answer, desktop_execution: { status: 'ready' } }, binding };
      };
      return transports;
    },
  });
  await manager.loadSession(sessionId, { deviceId: 'laptop', eventStreamId: 'old' });
  expect(joined).toEqual(['old', undefined]);
  expect(manager.currentSessionRef).toEqual({ sourceId: 'cloud', sessionId, deviceId: 'laptop' });
  expect(positionsOf(manager)).toEqual(upTo(4));
});
