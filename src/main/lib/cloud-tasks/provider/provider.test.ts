import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { ApiHttpError } from '#main/auth/api/api-http-error.ts';
import { NuvikWorkApiSession, type TokenSource } from '#main/auth/api/api-session.ts';
import { ScriptedRunner } from '#services/local-backend/sessions/test-runner.ts';
import { startTestBackend, type TestBackend } from '#services/local-backend/test-backend.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { type SessionEvent, SESSIONS_PATH } from '#shared/cloud-sessions/protocol.ts';
import { turnViewPartSchema } from '#shared/cloud-tasks/turn-view-parts.ts';
import type { AgentEvent } from '#shared/embedded-apps/agent-event-records.ts';
import { RPC_SERVER_ERROR, RpcError } from '#shared/embedded-apps/errors.ts';
import { errorCode } from '#shared/errors.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { openTestDatabase } from '#test/database.ts';
import { eventually } from '#test/eventually.ts';
import { projectCloudAgentEvent } from './agent-events.ts';
import { AttemptStore } from './attempt-store.ts';
import { toCreateResult } from './cloud-attempt.ts';
import { CloudAttemptService } from './cloud-attempts.ts';
import {
  CloudSessionProvider,
  type CloudSessionSnapshot,
  type FollowedSession,
} from './cloud-session-provider.ts';
import { classifyCloudProviderError } from './provider-error.ts';
import { CloudSessionRegistry } from './session-registry.ts';
import { createSessionWriter } from './session-writer.ts';

type LiveEvent = Extract<AgentEvent, { eventId: string }>;

const scope = { runtimeId: 'test', generation: 1 };
const prompt = (text: string) => ({ prompt: [{ type: 'text' as const, text }] });
const draft = (text: string) => ({
  draftId: 'd',
  draftRevision: 1,
  text,
  attachmentIds: [],
  connectorIds: [],
  skillIds: [],
});
const create = (attemptId: string, text: string) => ({
  attemptId,
  owner: 'main',
  operation: 'create' as const,
  draftRevision: 1,
  draft: draft(text),
  request: prompt(text),
});

async function startScriptedBackend(runner = new ScriptedRunner()) {
  const backend = await startTestBackend({ taskRunner: runner });
  onTestFinished(() => backend.close());
  return { backend, runner };
}

/** Follows sessions of a back end in this process. */
class TestSession implements FollowedSession {
  currentSessionId: string | null = null;
  sessionPhase = 'idle';
  isDisposed = false;
  readonly ended = new Emitter<{ reason: string }>();
  readonly #backend: TestBackend;
  readonly #events: LiveEvent[] = [];
  readonly #changed = new Emitter<LiveEvent>();
  readonly #stop: () => void;

  constructor(backend: TestBackend) {
    this.#backend = backend;
    this.#stop = backend.sessions.notified.on(() => this.#read());
  }

  get events(): readonly LiveEvent[] {
    this.#read();
    return this.#events;
  }

  #read(): void {
    const { currentSessionId: id } = this;
    if (id === null) return;
    const { log: sessionLog } = this.#backend.sessions.require('local', id);
    for (const line of sessionLog.read(this.#events.length)) {
      const event = toLiveEvent(id, JSON.parse(line) as SessionEvent);
      this.#events.push(event);
      this.#changed.emit(event);
    }
  }

  async loadSession(sessionId: string): Promise<void> {
    try {
      this.#backend.sessions.require('local', sessionId);
    } catch (error) {
      throw new RpcError(RPC_SERVER_ERROR, 'Refused', { code: errorCode(error) });
    }
    this.currentSessionId = sessionId;
    this.#read();
    this.sessionPhase = 'live';
  }

  async cancelTurn(): Promise<void> {
    await this.#backend.sessions.cancel('local', this.currentSessionId!);
  }

  async answerQuestion(answer: { permissionRequestId: string }): Promise<void> {
    const { permissionRequestId: id } = answer;
    this.#backend.sessions.answer('local', this.currentSessionId!, id, answer);
  }

  on(channel: string, handler: (payload: never) => void): () => void {
    if (channel === 'session_ended') return this.ended.on(handler as () => void);
    return channel === 'event' ? this.#changed.on(handler as () => void) : () => {};
  }

  dispose(): void {
    this.#stop();
    this.isDisposed = true;
  }
}

/** Returns an event in the form in which the connection passes it on. */
function toLiveEvent(sessionId: string, event: SessionEvent): LiveEvent {
  const { method = null, params, result, error, _meta: meta } = event;
  const { event_id: eventId, seq_id: seqId, turn_id: turnId, created_at: createdAt } = meta;
  return {
    id: eventId,
    eventId,
    session_id: sessionId,
    method,
    sub_type: null,
    turn_id: turnId,
    turnId: turnId ?? undefined,
    atom_id: null,
    created_at: createdAt,
    createdAtMs: Date.parse(createdAt),
    seq_id: seqId,
    seqId,
    seq_ids: [seqId],
    seqIds: [seqId],
    source: 'ws_live',
    isAssembled: false,
    raw: event,
    meta,
    update: params?.update as LiveEvent['update'],
    result: result as LiveEvent['result'],
    error,
  };
}

/** Delivers messages to the back end. `lose` decides which requests lose their answer. */
function createAttempts(
  backend: TestBackend,
  {
    lose = (): boolean => false,
    identity = 'owner',
    ...options
  }: {
    lose?: () => boolean;
    identity?: string;
    firstRetryMs?: number;
    writeMs?: number;
  } = {},
) {
  const { accessToken } = backend.signIn();
  const accounts: TokenSource = {
    ensureFreshAccessToken: async () => accessToken,
    recoverAccessTokenFromUnauthorized: async () => accessToken,
  };
  const fetchImpl: typeof fetch = async (...request) => {
    const response = await backend.fetch(...request);
    if (lose()) throw new TypeError('fetch failed');
    return response;
  };
  const writer = createSessionWriter({
    baseUrl: serviceOrigins.api,
    createSession: (config) =>
      new NuvikWorkApiSession({ config, fetchImpl, resolveAuthManager: () => accounts }),
    assertCurrent: () => {},
  });
  const store = new AttemptStore(identity);
  const attempts = new CloudAttemptService({
    scope,
    writer,
    store,
    log,
    firstRetryMs: 5,
    ...options,
  });
  onTestFinished(() => attempts.clear());
  return attempts;
}

beforeEach(() => void openTestDatabase());

async function setUp() {
  const { backend, runner } = await startScriptedBackend();
  const attempts = createAttempts(backend);
  const current = { ready: true, scope };
  const changed = new Emitter<typeof current>();
  const sessions: TestSession[] = [];
  const registry = new CloudSessionRegistry({
    attempts,
    createProvider: (binding) =>
      new CloudSessionProvider(binding, {
        createSession: () => {
          sessions.push(new TestSession(backend));
          return sessions.at(-1)!;
        },
        context: { getScopeSnapshot: () => current, subscribeContext: changed.on },
        occupancy: (task) => attempts.occupancy(task),
        waiting: ({ taskId }) => attempts.waiting(taskId),
        log,
        retryDelays: [1, 1],
        publishMs: 1,
      }),
  });
  onTestFinished(() => registry.dispose());
  const open = async (text: string, owner = 'main') => {
    const { taskId = '' } = await attempts.submit(create(`k-${text}`, text));
    const request = { scope, taskId, subscriptionId: `s-${taskId}` };
    await registry.open(owner, request);
    return { taskId, request, read: () => registry.snapshot(owner, request) };
  };
  return { attempts, backend, changed, current, open, registry, runner, sessions };
}

const partsOf = ({ view }: CloudSessionSnapshot) =>
  view.projection.messages.flatMap(({ parts }) => parts);

test('a message whose answer is lost makes one task, also across a restart', async () => {
  const { backend, runner } = await startScriptedBackend();
  let lost = 2;
  const attempts = createAttempts(backend, { lose: () => lost-- > 0 });
  const attempt = await attempts.submit(create('k1', 'hello'));
  expect(attempt.state).toBe('unknown');
  expect(toCreateResult(scope, attempt)).toMatchObject({ resourceState: 'unknown' });
  const dismissal = { scope, attemptId: 'k1', draftRevision: 1 };
  expect(() => attempts.dismiss('main', dismissal)).toThrow('ATTEMPT_UNRESOLVED');
  await eventually(() => attempt.state).toBe('accepted');
  expect(toCreateResult(scope, attempt)).toMatchObject({ resourceState: 'created' });

  const first = createAttempts(backend, { lose: () => true, firstRetryMs: 60_000 });
  await first.submit(create('k2', 'again'));
  first.clear();
  const other = createAttempts(backend, { identity: 'somebody else' });
  await other.restore();
  expect(other.all()).toEqual([]);
  const next = createAttempts(backend);
  await next.restore();
  expect(next.get('k2')).toMatchObject({ state: 'accepted', resourceState: 'created' });
  expect(runner.prompts).toEqual(['k1', 'k2']);
  // What is settled does not come back.
  const last = createAttempts(backend);
  await last.restore();
  expect(last.all()).toEqual([]);
});

test('a refused message keeps its draft until the user dismisses it', async () => {
  const { backend } = await startScriptedBackend();
  const attempts = createAttempts(backend);
  const next = {
    ...create('k2', 'more'),
    operation: 'continue' as const,
    taskId: 'deleted',
    draft: undefined,
  };
  expect(await attempts.submit(next)).toMatchObject({ state: 'failed', errorCode: 'NOT_FOUND' });
  await expect(attempts.submit({ ...next, request: prompt('other') })).rejects.toMatchObject({
    code: 'ATTEMPT_CONFLICT',
  });
  await expect(
    attempts.submit({ ...create('k3', ''), request: { prompt: [] } }),
  ).rejects.toMatchObject({ code: 'PROTOCOL_UNSUPPORTED' });

  const idle = await startTestBackend();
  onTestFinished(() => idle.close());
  await createAttempts(idle).submit(create('k4', 'refused'));
  const restored = createAttempts(idle);
  await restored.restore();
  const listed = restored.list('other window', { scope });
  expect(listed.items).toMatchObject([{ attemptId: 'k4', result: { resourceState: 'rejected' } }]);
  restored.dismiss('other window', { scope, attemptId: 'k4', draftRevision: 1 });
  expect(restored.list('other window', { scope }).items).toEqual([]);
});

test('messages to a working task wait for their turn in order, unless they are taken back', async () => {
  const { attempts, backend, open, runner } = await setUp();
  const { taskId, read } = await open('wait');
  const send = (attemptId: string) =>
    attempts.submit({ ...create(attemptId, attemptId), operation: 'continue', taskId });
  const sent = await Promise.all(['k2', 'k3', 'k4'].map(send));
  expect(sent.map(({ state }) => state)).toEqual(['unknown', 'unknown', 'unknown']);
  const waiting = () => read().waiting.map(({ attemptId }) => attemptId);
  expect(waiting()).toEqual(['k2', 'k3', 'k4']);
  await attempts.withdraw(taskId, 'k3');
  await eventually(waiting).toEqual(['k2', 'k4']);

  // After a restart, they still wait.
  attempts.clear();
  const next = createAttempts(backend);
  await next.restore();
  expect(next.waiting(taskId)).toMatchObject([{ text: 'k2' }, { text: 'k4' }]);
  await runner.cancel();
  await eventually(() => runner.prompts).toEqual(['k-wait', 'k2', 'k4']);
  await eventually(() => next.waiting(taskId)).toEqual([]);
  await expect(next.withdraw(taskId, 'k4')).rejects.toThrow('NOT_FOUND');
});

test('messages that wait stay back after the user has stopped the task', async () => {
  const { attempts, backend, open, registry, runner } = await setUp();
  const { taskId } = await open('wait');
  const send = (attemptId: string) =>
    attempts.submit({ ...create(attemptId, attemptId), operation: 'continue', taskId });
  await send('k2');
  attempts.hold(taskId);
  const { provider, release } = registry.acquire(taskId);
  await provider.stop();
  release();
  const next = createAttempts(backend);
  await next.restore();
  expect(next.waiting(taskId)).toMatchObject([{ attemptId: 'k2', isHeld: true }]);
  // A new message does not wait for those.
  expect(await send('k3')).toMatchObject({ state: 'accepted' });
  expect(runner.prompts).toEqual(['k-wait', 'k3']);
  attempts.resume(taskId);
  await eventually(() => runner.prompts).toEqual(['k-wait', 'k3', 'k2']);
});

test('a message without an answer in time may still arrive', async () => {
  const { backend, runner } = await startScriptedBackend();
  const release = backend.faultInjector.hold({ path: SESSIONS_PATH });
  const attempts = createAttempts(backend, { writeMs: 50 });
  const attempt = await attempts.submit(create('k1', 'late'));
  expect(attempt).toMatchObject({ state: 'unknown', errorCode: 'NETWORK_UNAVAILABLE' });
  release();
  await eventually(() => attempt.state).toBe('accepted');
  expect(runner.prompts).toEqual(['k1']);
});

test('a message to a task that is refused late can be restored', async () => {
  const { backend } = await startScriptedBackend();
  let isCut = false;
  const attempts = createAttempts(backend, { lose: () => isCut });
  const next = {
    ...create('k2', 'more'),
    operation: 'continue' as const,
    taskId: 'deleted',
  };
  await attempts.submit(next);
  const listed = () =>
    attempts
      .list('main', { scope })
      .items.flatMap(({ attemptId, delivery }) => (delivery.state === 'failed' ? attemptId : []));
  expect(listed()).toEqual([]);
  isCut = true;
  expect(await attempts.submit({ ...next, attemptId: 'k3' })).toMatchObject({ state: 'unknown' });
  isCut = false;
  await eventually(listed).toEqual(['k3']);
});

test('drafts are listed in pages, and a cursor belongs to its window', async () => {
  const { backend } = await startScriptedBackend();
  const attempts = createAttempts(backend);
  for (const key of ['k1', 'k2', 'k3']) await attempts.submit(create(key, key));
  const first = attempts.list('main', { scope, limit: 2 });
  expect(first.items.map(({ attemptId }) => attemptId)).toEqual(['k3', 'k2']);
  const second = attempts.list('main', { scope, cursor: first.nextCursor, limit: 2 });
  expect(second).toMatchObject({ items: [{ attemptId: 'k1' }], nextCursor: null });
  expect(attempts.list('other', { scope }).items).toEqual([]);
  const foreign = { scope, cursor: first.nextCursor };
  expect(() => attempts.list('other', foreign)).toThrow('FORBIDDEN');
  expect(() => attempts.list('main', { scope: { ...scope, generation: 2 } })).toThrow(
    'STALE_CONTEXT',
  );
});

test('a task shows what the agent does and asks, and takes the answers', async () => {
  const { attempts, open, registry, runner } = await setUp();
  const { taskId, read } = await open('one two run ask host three');
  const { provider, release } = registry.acquire(taskId);
  const questionKey = () =>
    read().view.facts.activeInteractions.map(({ interactionKey }) => interactionKey)[0] ?? '';
  await eventually(questionKey).toContain('question');
  expect(read().view.sendAvailability).toEqual({ canSend: false, reason: 'TURN_NOT_ENDED' });
  const answer = { 'Which colour?': ['Red', 'Blue'] };
  const answering = provider.answerQuestion(questionKey(), answer);
  await expect(provider.answerQuestion(questionKey(), answer)).rejects.toThrow('TASK_BUSY');
  await answering;
  await eventually(questionKey).toContain('confirmation');
  await expect(provider.respondConfirmation('other', 'approve')).rejects.toThrow('NOT_FOUND');
  await provider.respondConfirmation(questionKey(), 'reject');
  await eventually(() => read().view.sendAvailability).toEqual({ canSend: true });
  expect(runner.answers).toMatchObject([
    { optionId: 'yes', answerTexts: ['Red, Blue', '(no answer)'] },
    { optionId: 'no' },
  ]);
  const parts = partsOf(read());
  expect(parts).toMatchObject([
    { type: 'text', text: 'one two run ask host three' },
    { type: 'text', text: 'onetwo' },
    { type: 'tool-invocation', toolName: 'Bash', state: 'success', outputText: 'a.txt' },
    { type: 'question', state: 'answered', answers: { 'Which colour?': 'Red, Blue' } },
    { type: 'confirmation', state: 'rejected', description: 'a.org' },
    { type: 'text', text: 'three' },
  ]);
  for (const part of parts) expect(turnViewPartSchema.safeParse(part).error).toBeUndefined();
  expect(attempts.occupancy({ scope, taskId })).toMatchObject({ kind: 'none' });
  release();
});

test('windows share the connection to a task, which ends with the last of them', async () => {
  const { backend, open, registry, sessions } = await setUp();
  const { request, taskId } = await open('one');
  const heard: string[] = [];
  registry.subscribe(({ owner }) => heard.push(owner));
  await registry.open('second', request);
  const isShown = registry.captureConsumer('second', taskId);
  backend.sessions.prompt('local', taskId, 'p2', prompt('two').prompt);
  await eventually(() => new Set(heard)).toEqual(new Set(['main', 'second']));
  const other = { ...request, taskId: 'other' };
  await expect(registry.open('main', other)).rejects.toThrow('ATTEMPT_CONFLICT');
  registry.reconfigure();
  await eventually(() => registry.snapshot('main', request).state).toBe('ready');
  expect(sessions.map(({ isDisposed }) => isDisposed)).toEqual([true, false]);
  registry.closeWindow('main');
  expect([isShown(), sessions[1]!.isDisposed]).toEqual([true, false]);
  registry.closeWindow('second');
  expect([isShown(), sessions[1]!.isDisposed]).toEqual([false, true]);
  expect(() => registry.snapshot('main', request)).toThrow('NOT_FOUND');
});

test('an answer still arrives if the configuration changes meanwhile', async () => {
  const { open, registry, runner, sessions } = await setUp();
  const { read, request } = await open('host');
  const { provider, release } = registry.acquire(request.taskId);
  const [session] = sessions;
  const answer = session!.answerQuestion.bind(session);
  let send = (): void => {};
  session!.answerQuestion = async (given) => {
    await new Promise<void>((resolve) => (send = resolve));
    return answer(given);
  };
  const [{ interactionKey } = { interactionKey: '' }] = read().view.facts.activeInteractions;
  const approving = provider.respondConfirmation(interactionKey, 'approve');
  registry.reconfigure();
  expect(provider.getSnapshot()).toMatchObject({ state: 'disconnected' });
  expect(session!.isDisposed).toBe(false);
  send();
  await approving;
  expect(runner.answers).toMatchObject([{ optionId: 'yes' }]);
  await eventually(() => session!.isDisposed).toBe(true);
  expect(read().state).toBe('ready');
  release();
});

test('a lost session is opened again, and one that is gone or belongs to somebody else ends', async () => {
  const { changed, current, open, registry, sessions } = await setUp();
  const { read, taskId } = await open('one');
  const isShown = registry.captureConsumer('main', taskId);
  sessions[0]!.ended.emit({ reason: 'disconnected' });
  expect(read()).toMatchObject({ state: 'loading', errorCode: 'NETWORK_UNAVAILABLE' });
  expect(partsOf(read())).toHaveLength(2);
  await eventually(() => read().state).toBe('ready');
  current.ready = false;
  changed.emit(current);
  expect(read().view.sendAvailability).toMatchObject({ reason: 'IDENTITY_NOT_READY' });

  current.ready = true;
  const gone = { scope, taskId: 'gone', subscriptionId: 'gone' };
  expect(await registry.open('main', gone)).toMatchObject({
    state: 'disconnected',
    errorCode: 'NOT_FOUND',
  });
  expect(isShown()).toBe(true);
  current.scope = { ...scope, generation: 2 };
  changed.emit(current);
  expect(read()).toMatchObject({ state: 'disposed', errorCode: 'STALE_CONTEXT' });
});

test('applications receive the live events until the session is closed', async () => {
  const { backend, open, registry, sessions } = await setUp();
  const { taskId } = await open('one');
  const { provider, release } = registry.acquire(taskId);
  const heard: unknown[] = [];
  const listener = {
    event: (event: AgentEvent) => heard.push('method' in event ? event.method : event.type),
    close: ({ code }: { code: string }) => heard.push(code),
  };
  provider.subscribeAgentEvents(listener)();
  provider.subscribeAgentEvents(listener);
  backend.sessions.prompt('local', taskId, 'p2', prompt('two').prompt);
  await eventually(() => heard).toEqual(['session/prompt', 'session/update', null]);
  sessions[0]!.ended.emit({ reason: 'disconnected' });
  expect(heard.at(-1)).toBe('SOURCE_UNAVAILABLE');
  expect(() => provider.subscribeAgentEvents(listener)).toThrow('CAPABILITY_UNAVAILABLE');
  release();
});

test('an event is passed on without unknown fields, and never from a history', () => {
  const logged = { jsonrpc: '2.0', _meta: { event_id: 'e', seq_id: 1, turn_id: null } };
  const event = toLiveEvent('s', {
    ...logged,
    _meta: { ...logged._meta, created_at: '2026-01-01T00:00:00Z' },
  } as SessionEvent);
  expect(projectCloudAgentEvent({ ...event, secret: 1 })).not.toHaveProperty('secret');
  expect(projectCloudAgentEvent({ ...event, source: 'http' })).toBeUndefined();
  const blocked = { type: 'content_blocked', session_id: 's', reason: 'policy' };
  expect(projectCloudAgentEvent({ ...blocked, secret: 1 })).toEqual(blocked);
});

test.each([
  [403, { code: 'DESKTOP_UPGRADE_REQUIRED' }, 'DESKTOP_UPGRADE_REQUIRED'],
  [403, {}, 'FORBIDDEN'],
  [409, { code: 'SESSION_BUSY' }, 'TASK_BUSY'],
  [418, undefined, 'PROTOCOL_UNSUPPORTED'],
  [503, { code: 'TASKS_UNAVAILABLE' }, 'CAPABILITY_UNAVAILABLE'],
  [503, undefined, 'NETWORK_UNAVAILABLE'],
])('the status %i with %j means %s', (status, data, code) => {
  const error = new ApiHttpError({ status, data, headers: new Headers() });
  expect(classifyCloudProviderError(error)).toBe(code);
});
