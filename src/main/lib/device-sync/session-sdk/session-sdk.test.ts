import { beforeEach, describe, expect, test, vi } from 'vitest';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { createGatewayEventPump } from '../gateway/event-pump.ts';
import type {
  AcpDispatcher,
  ProjectHost,
  RequestContext,
  SdkSession,
  SessionHost,
  TurnPage,
  TurnProvider,
} from './api.ts';
import { DesktopSessionSdkError } from './errors.ts';
import { sessionEventStore } from './event-store.ts';
import { getSessionEventStream } from './event-streams.ts';
import { createIdempotencyStore, IdempotencyManager } from './idempotency.ts';
import { OutboundEventHub } from './outbound-event-hub.ts';
import { DesktopSessionSdk, type SessionSdkOptions } from './session-sdk.ts';

const runtimeId = 'computer';
const projectId = 'prj_01234567-89ab-4def-8123-456789abcdef';
let sessionId: string;
let session: SdkSession;

beforeEach(() => {
  openTestDatabase();
  ({ chatId: sessionId } = createTestConversation());
  session = {
    projectId: null,
    runtimeId,
    sessionId,
    agentId: 'agent',
    workspace: { workspaceId: 'ws_1', displayName: '' },
    runtimeState: 'idle',
    pinned: false,
    archived: false,
    createdAt: '2026-01-02T03:04:05.000Z',
    updatedAt: '2026-01-02T03:04:05.000Z',
    version: 1,
    eventStreamId: 'initial',
    lastEventSeq: 0,
  };
});

/** A host with one session, which counts its changes. */
function createHost(): SessionHost & { changes: string[] } {
  const changes: string[] = [];
  const change = async (name: string, fields: Partial<SdkSession>) => {
    changes.push(name);
    await Promise.resolve();
    session = { ...session, ...fields, version: session.version + 1 };
    return { session };
  };
  return {
    changes,
    listSessions: async () => ({ sessions: [session] }),
    getSession: async (request) => {
      if (request.sessionId === sessionId) return { session };
      throw new DesktopSessionSdkError('NOT_FOUND', 'SESSION_NOT_FOUND', 'no such session');
    },
    createSession: () => change('create', {}),
    updateSession: ({ patch }) => change('update', patch as Partial<SdkSession>),
    archiveSession: () => change('archive', { archived: true }),
    activateSession: async () => ({
      ...(await change('activate', {})),
      capabilities: {},
      acpSessionReplaced: false,
    }),
  };
}

/** Builds the service as a start of the application does. */
function createSdk(options: Partial<SessionSdkOptions> = {}): DesktopSessionSdk {
  const scope = testIdentityScope();
  return new DesktopSessionSdk({
    runtimeId,
    scope,
    signal: new AbortController().signal,
    sessionHost: createHost(),
    eventStore: sessionEventStore,
    eventHub: new OutboundEventHub({ listUnacked: sessionEventStore.listUnacked }),
    idempotency: new IdempotencyManager({ store: createIdempotencyStore(scope) }),
    log: createCategoryLogger('Test'),
    ...options,
  });
}

const context = (fields: Partial<RequestContext> = {}): RequestContext => ({
  requestId: crypto.randomUUID(),
  runtimeId,
  ...fields,
});

const prompt = (text: string) => ({
  jsonrpc: '2.0' as const,
  id: 1,
  method: 'session/prompt',
  params: { sessionId, prompt: [{ type: 'text', text }] },
});

describe('a repeated request', () => {
  test('runs once, also after a restart', () =>
    runWithTestIdentity(async () => {
      const dispatchAcp = vi.fn<AcpDispatcher['dispatchAcp']>(async () => ({ turnId: 'turn-1' }));
      const send = (text: string, fields?: Partial<RequestContext>) =>
        createSdk({ acpDispatcher: { dispatchAcp } }).dispatchAcp({
          context: context(fields),
          sessionId,
          operationId: 'operation-1',
          jsonRpcMessage: prompt(text),
        });
      expect(await send('hello')).toEqual({ turnId: 'turn-1' });
      const later = { deadlineAt: '2126-01-02T03:04:05.000Z' };
      expect(await send('hello', later)).toEqual({ turnId: 'turn-1' });
      expect(dispatchAcp).toHaveBeenCalledTimes(1);
      await expect(send('other')).rejects.toMatchObject({ reason: 'IDEMPOTENCY_CONFLICT' });
    }));

  test('is known after the session was archived, which takes no new one', () =>
    runWithTestIdentity(async () => {
      const acpDispatcher = { dispatchAcp: async () => ({ turnId: 'turn-1' }) };
      const send = (operationId: string) =>
        createSdk({ acpDispatcher }).dispatchAcp({
          context: context(),
          sessionId,
          operationId,
          jsonRpcMessage: prompt('hello'),
        });
      const receipt = await send('early');
      session.archived = true;
      expect(await send('early')).toEqual(receipt);
      // A busy session would have the sender wait.
      await expect(send('late')).rejects.toMatchObject({ reason: 'SESSION_NOT_FOUND' });
    }));

  test('that arrives while the first one runs shares its result', () =>
    runWithTestIdentity(async () => {
      const host = createHost();
      const sdk = createSdk({ sessionHost: host });
      const archive = () =>
        sdk.archiveSession({ context: context(), sessionId, idempotencyKey: 'key' });
      const [first, second] = await Promise.all([archive(), archive()]);
      expect(second).toEqual(first);
      expect(host.changes).toEqual(['archive']);

      const rename = (title: string) =>
        sdk.updateSession({
          context: context(),
          sessionId,
          idempotencyKey: 'key',
          updateMask: ['title'],
          patch: { title },
        });
      const results = await Promise.allSettled([rename('a'), rename('b'), rename('a')]);
      expect(results.map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'fulfilled']);
      expect(host.changes).toEqual(['archive', 'update']);
    }));

  test('is forgotten after a month', () =>
    runWithTestIdentity(async () => {
      const store = createIdempotencyStore(testIdentityScope());
      const run = (key: string, day: number) => {
        const now = () => new Date(Date.UTC(2026, 0, day));
        return new IdempotencyManager({ store, now }).run('Test', key, 'same', async () => day);
      };
      expect(await run('a', 1)).toBe(1);
      expect(await run('b', 30)).toBe(30);
      expect(await run('a', 30)).toBe(1);
      await run('c', 32);
      expect(await run('a', 32)).toBe(32);
      expect(await run('b', 32)).toBe(30);
    }));

  test('runs again if the first one has failed', () =>
    runWithTestIdentity(async () => {
      const host = createHost();
      const create = vi.spyOn(host, 'createSession').mockRejectedValueOnce(new Error('/home/x'));
      const sdk = createSdk({ sessionHost: host });
      const request = { context: context(), idempotencyKey: 'key', agentId: 'agent' };
      await expect(sdk.createSession(request)).rejects.toMatchObject({
        code: 'INTERNAL',
        message: 'the request failed on the computer',
      });
      await expect(sdk.createSession(request)).resolves.toMatchObject({ session: { sessionId } });
      await sdk.createSession(request);
      expect(create).toHaveBeenCalledTimes(2);
    }));
});

describe('an account', () => {
  test('whose service has ended gets no more answers', () =>
    runWithTestIdentity(async () => {
      const controller = new AbortController();
      const host = createHost();
      const sdk = createSdk({ sessionHost: host, signal: controller.signal });
      vi.spyOn(host, 'getSession').mockImplementation(async () => {
        controller.abort();
        return { session };
      });
      const notReady = { code: 'UNAVAILABLE', reason: 'RUNTIME_NOT_READY' };
      const request = { context: context(), sessionId };
      await expect(sdk.getSession(request)).rejects.toMatchObject(notReady);
      await expect(sdk.listSessions({ context: context() })).rejects.toMatchObject(notReady);
    }));

  test('does not learn that another one has a session', () =>
    runWithTestIdentity(async () => {
      const { chatId } = createTestConversation({ owner: 'other' });
      const host = createHost();
      vi.spyOn(host, 'getSession').mockResolvedValue({
        session: { ...session, sessionId: chatId },
      });
      const request = { context: context(), sessionId: chatId, afterSeq: 0 };
      await expect(
        createSdk({ sessionHost: host }).listSessionEvents(request),
      ).rejects.toMatchObject({ code: 'NOT_FOUND', reason: 'SESSION_NOT_FOUND' });
    }));
});

describe('a request is refused', () => {
  type Call = (sdk: DesktopSessionSdk) => Promise<unknown>;
  const dispatch =
    (message: object, fields?: Partial<RequestContext>): Call =>
    (sdk) =>
      sdk.dispatchAcp({
        context: context(fields),
        sessionId,
        operationId: 'operation',
        jsonRpcMessage: message as never,
      });

  test.each<[string, Call, object]>([
    [
      'for another computer',
      (sdk) => sdk.getSession({ context: context({ runtimeId: 'other' }), sessionId }),
      { code: 'PERMISSION_DENIED' },
    ],
    [
      'whose deadline has passed',
      (sdk) => dispatch(prompt('late'), { deadlineAt: '2026-01-02T03:04:05Z' })(sdk),
      { code: 'DEADLINE_EXCEEDED', reason: 'DEADLINE_EXCEEDED' },
    ],
    [
      'without the position in the log',
      (sdk) => sdk.listSessionEvents({ context: context(), sessionId } as never),
      { details: { field: 'afterSeq' } },
    ],
    [
      'for what the host cannot do',
      (sdk) => sdk.getExecutionContext({ context: context(), sessionId: 'missing' }),
      { code: 'UNIMPLEMENTED', reason: 'UNSUPPORTED_OPERATION' },
    ],
    [
      'with a message for another session',
      dispatch({ jsonrpc: '2.0', method: 'session/cancel', params: { sessionId: 'other' } }),
      { code: 'INVALID_ARGUMENT' },
    ],
    ['with a forged message', dispatch({ method: 'session/cancel' }), { code: 'INVALID_ARGUMENT' }],
    [
      'from somebody who does not operate the session',
      (sdk) => dispatch(prompt('hello'), { actorType: 'personal_assistant' })(sdk),
      { code: 'PERMISSION_DENIED' },
    ],
    [
      'if it answers a question by an id that the host does not know',
      (sdk) =>
        dispatch({
          jsonrpc: '2.0',
          id: 2,
          method: 'session/question_response',
          params: { sessionId, permissionRequestId: 'p', outcome: 'cancelled' },
        })(sdk),
      { code: 'UNIMPLEMENTED' },
    ],
  ])('%s', (_name, call, failure) =>
    runWithTestIdentity(async () => {
      const dispatchAcp = vi.fn<AcpDispatcher['dispatchAcp']>(async () => null);
      const control = { ownerType: 'user', revision: '1', sessionStatus: 'idle', releaseAt: null };
      const getOperationControl = async () => ({ sessionId, control }) as never;
      const sdk = createSdk({
        acpDispatcher: { dispatchAcp },
        operationControlProvider: {
          getOperationControl,
          changeOperationControl: getOperationControl,
        },
      });
      await expect(call(sdk)).rejects.toMatchObject(failure);
      expect(dispatchAcp).not.toHaveBeenCalled();
    }),
  );
});

test.each<[string, Partial<TurnPage>, string]>([
  ['of another session', { sessionId: 'other' }, 'invalid turn list'],
  ['with too many turns', { turns: Array(3).fill({}) }, 'invalid turn pagination'],
  ['that ends with a cursor', { nextCursor: 5 }, 'invalid next cursor'],
  ['that does not advance', { hasMore: true, nextCursor: 1 }, 'invalid next cursor'],
  [
    'with a repeated turn',
    { turns: [{ turnId: 'a' }, { turnId: 'a' }] as never },
    'duplicate turn',
  ],
  [
    'that fits into no frame',
    { turns: [{ turnId: 'a', text: 'x'.repeat(800_000) }] as never },
    'desktop response exceeds the transport budget',
  ],
])('a page of turns %s does not leave the computer', (_name, fields, message) =>
  runWithTestIdentity(async () => {
    const page = { sessionId, turns: [], hasMore: false, nextCursor: 0, ...fields };
    const turns = page.turns.map((turn) => ({ ...turn, sessionId }));
    const turnProvider = {
      listTurns: async () => ({ ...page, turns }),
      getTurn: vi.fn<TurnProvider['getTurn']>(),
    };
    const request = { context: context(), sessionId, cursor: 1, pageSize: 2 };
    await expect(createSdk({ turnProvider }).listTurns(request)).rejects.toThrow(message);
  }),
);

test('a move to a project is confirmed, and needs the mode that shows projects', () =>
  runWithTestIdentity(async () => {
    let isProjectMode = true;
    const host = createHost();
    const options = {
      sessionHost: host,
      projectHost: {} as ProjectHost,
      capabilities: { sessionUpdate: true },
      isProjectMode: () => isProjectMode,
    };
    const move = (idempotencyKey: string) =>
      createSdk(options).updateSession({
        context: context(),
        sessionId,
        idempotencyKey,
        updateMask: ['projectId'],
        patch: { projectId },
      });
    await expect(move('a')).resolves.toMatchObject({ session: { projectId } });
    vi.spyOn(host, 'updateSession').mockImplementation(async () => ({
      session: { ...session, projectId: null },
    }));
    await expect(move('b')).rejects.toThrow('did not confirm project membership');
    isProjectMode = false;
    await expect(move('c')).rejects.toMatchObject({
      code: 'UNIMPLEMENTED',
      message: 'session update is unavailable',
    });
  }));

test('whoever waits for a request is told when its deadline passes, and the work goes on', () =>
  runWithTestIdentity(async () => {
    let finish = (_answer: unknown): void => {};
    const answer = new Promise((resolve) => (finish = resolve));
    const sdk = createSdk({ acpDispatcher: { dispatchAcp: () => answer } });
    const send = (deadlineAt?: string) =>
      sdk.dispatchAcp({
        context: context(deadlineAt === undefined ? {} : { deadlineAt }),
        sessionId,
        operationId: 'operation',
        jsonRpcMessage: prompt('hello'),
      });
    const late = send(new Date(Date.now() + 300).toISOString());
    await expect(late).rejects.toMatchObject({ code: 'DEADLINE_EXCEEDED' });
    finish({ turnId: 'turn-1' });
    await expect(send()).resolves.toEqual({ turnId: 'turn-1' });
  }));

describe('published events', () => {
  let sdk: DesktopSessionSdk;
  let hub: OutboundEventHub;

  beforeEach(() => {
    const scope = testIdentityScope();
    hub = new OutboundEventHub({
      listUnacked: (...request) =>
        runWithChatIdentityScope(scope, () => sessionEventStore.listUnacked(...request)),
    });
    sdk = createSdk({ eventHub: hub });
  });

  function publish(text: string): void {
    const { eventStreamId = 'initial', highWatermarkSeq = 0 } =
      getSessionEventStream(runtimeId, sessionId) ?? {};
    sdk.publishSessionEvent({
      runtimeId,
      sessionId,
      eventStreamId,
      seq: highWatermarkSeq + 1,
      eventId: text,
      sourceEventId: text,
      jsonRpcMessage: { jsonrpc: '2.0', method: 'session/update', params: { text } },
      occurredAt: '2026-01-02T03:04:05.000Z',
    });
  }

  test('reach the newest subscriber, each once and in order', () =>
    runWithTestIdentity(async () => {
      publish('stored');
      const first = hub.subscribe({ runtimeId, subscriberEpoch: '1' });
      expect((await first.next()).value?.eventId).toBe('stored');
      publish('during the replay');
      expect((await first.next()).value?.eventId).toBe('during the replay');
      const waiting = first.next();
      const second = hub.subscribe({ runtimeId, subscriberEpoch: '2' });
      expect(await waiting).toEqual({ done: true, value: undefined });

      const received: string[] = [];
      for (let count = 0; count < 250; count++) publish(`event ${count}`);
      for await (const event of second) {
        received.push(event.eventId);
        if (received.length === 252) break;
      }
      expect(received.slice(0, 3)).toEqual(['stored', 'during the replay', 'event 0']);
      expect(new Set(received).size).toBe(252);
      expect(await second.next()).toEqual({ done: true, value: undefined });
    }));

  test('are delivered although the gateway refuses one of them', () =>
    runWithTestIdentity(async () => {
      const calls: unknown[] = [];
      const call = async (_route: string, payload: Uint8Array) => {
        const event = JSON.parse(Buffer.from(payload).toString()) as { event_id: string };
        calls.push(event.event_id);
        const status = event.event_id === 'refused' ? 400 : 200;
        return { status, payload: Buffer.from(JSON.stringify({ ...event, accepted: true })) };
      };
      for (const text of ['first', 'refused', 'last']) publish(text);
      const pump = createGatewayEventPump({
        runtimeId,
        localEventHandlers: {
          subscribe: (request) => hub.subscribe(request),
          acknowledge: sessionEventStore.acknowledge,
        },
        getClient: async () => ({ call }),
        isEventCurrent: () => true,
      });
      await vi.waitFor(() => {
        expect(sessionEventStore.listUnacked(runtimeId).events).toEqual([]);
      });
      expect(calls).toEqual(['first', 'refused', 'last']);
      expect(sessionEventStore.list({ sessionId, afterSeq: 0, pageSize: 9 }).events).toHaveLength(
        3,
      );
      pump.stop();
      await pump.done;
    }));

  test('need a number', () =>
    runWithTestIdentity(() => {
      const event = { runtimeId, sessionId, seq: 0, sourceEventId: 'a' } as never;
      expect(() => sdk.publishSessionEvent(event)).toThrow('seq must be greater than 0');
    }));
});
