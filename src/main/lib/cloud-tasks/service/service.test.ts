import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { NuvikWorkApiSession, type TokenSource } from '#main/auth/api/api-session.ts';
import type { NuvikWorkApiConfig } from '#main/lib/config/product-api/api-config.ts';
import { ScriptedRunner } from '#services/local-backend/sessions/test-runner.ts';
import { startTestBackend } from '#services/local-backend/test-backend.ts';
import { addressMapVariable } from '#shared/address-map.ts';
import { Emitter } from '#shared/async/emitter.ts';
import {
  CHAT_SOCKET_PATH,
  LOCAL_AGENT_ID,
  NOTIFY_SOCKET_PATH,
  SESSIONS_PATH,
} from '#shared/cloud-sessions/protocol.ts';
import type { CloudDelivery } from '#shared/cloud-tasks/attempts.ts';
import { sameCloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import { mergeTaskChange } from '#shared/cloud-tasks/task-changes.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { openTestDatabase } from '#test/database.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { CloudSessionManager } from '../connection/cloud-session-manager.ts';
import type { SessionCache } from '../connection/session-cache.ts';
import { createCloudSessionSource, createSessionApi } from '../connection/session-source.ts';
import { CloudTaskDirectoryService } from '../directory/cloud-task-directory-service.ts';
import { CloudFileAccess } from '../files/cloud-file-access.ts';
import { CloudTaskFileService } from '../files/cloud-task-file-service.ts';
import { CloudTaskOutputService } from '../files/cloud-task-output-service.ts';
import { AttemptStore } from '../provider/attempt-store.ts';
import { CloudAttemptService } from '../provider/cloud-attempts.ts';
import {
  CloudSessionProvider,
  type CloudSessionSnapshot,
} from '../provider/cloud-session-provider.ts';
import { CloudSessionRegistry } from '../provider/session-registry.ts';
import { createSessionWriter } from '../provider/session-writer.ts';
import { CloudTaskService } from './cloud-task-service.ts';
import type { SuggestionDeps } from './message-suggestions.ts';
import { readTaskChanges } from './task-changes.ts';
import { CloudTaskWindowBinding } from './window-binding.ts';

const owner = '1';
const scope = { runtimeId: 'test', generation: 1 };
const apiBaseUrl = serviceOrigins.api;
const socketOrigin = apiBaseUrl.replace('https:', 'wss:');

beforeEach(() => void openTestDatabase());

async function setUp({ writeMs }: { writeMs?: number } = {}) {
  const runner = new ScriptedRunner();
  const backend = await startTestBackend({ taskRunner: runner });
  onTestFinished(() => backend.close());
  vi.stubEnv(addressMapVariable, backend.addressMapFile);
  onTestFinished(() => void vi.unstubAllEnvs());
  const { accessToken: token } = backend.signIn();
  const accounts: TokenSource = {
    ensureFreshAccessToken: async () => token,
    recoverAccessTokenFromUnauthorized: async () => token,
  };
  /** A test replaces `lose` to lose the answers to some requests. */
  const network = { lose: (_path: string): boolean => false };
  const fetchImpl: typeof fetch = async (input, init) => {
    const response = await backend.fetch(input, init);
    const { pathname } = new URL(input instanceof Request ? input.url : input);
    if (network.lose(pathname)) throw new TypeError('fetch failed');
    return response;
  };
  const createSession = (config: NuvikWorkApiConfig) =>
    new NuvikWorkApiSession({ config, fetchImpl, resolveAuthManager: () => accounts });

  const current = { ready: true, scope };
  const changed = new Emitter<typeof current>();
  const isCurrent = (asked: typeof scope): boolean => sameCloudScope(asked, current.scope);
  const context = {
    getScopeSnapshot: () => ({ ...current }),
    subscribeContext: changed.on,
    acquireCredential: async () => ({
      kind: 'ready' as const,
      lease: { token, identityKey: 'owner', scope: current.scope },
    }),
    isCurrent: (lease: { scope: typeof scope }) => isCurrent(lease.scope),
    canUseCloudFiles: isCurrent,
  };
  const access = new CloudFileAccess({
    context,
    configuration: () => ({ apiBaseUrl, agentId: LOCAL_AGENT_ID }),
    fetch: fetchImpl,
  });
  const directory = new CloudTaskDirectoryService({
    context,
    accounts,
    createSession,
    configuration: () => ({ apiBaseUrl, notifyWsUrl: socketOrigin + NOTIFY_SOCKET_PATH }),
    notify: () => {},
    log,
  });
  const tracked: Record<string, unknown>[] = [];
  const suggestions = {
    isEnabled: () => true,
    ask: vi.fn<SuggestionDeps['ask']>(async (_owner, _task, { answer }) => answer),
  };
  const service = new CloudTaskService({
    context,
    isConfigured: () => true,
    createScopeServices(asked) {
      const attempts = new CloudAttemptService({
        scope: asked,
        writer: createSessionWriter({ baseUrl: apiBaseUrl, createSession, assertCurrent() {} }),
        store: new AttemptStore('owner'),
        log,
        firstRetryMs: 5,
        writeMs,
      });
      const createManager = (cache: SessionCache) => {
        const wsUrl = socketOrigin + CHAT_SOCKET_PATH;
        const options = { id: 'cloud', apiBaseUrl, wsUrl, scope: asked, context, accounts };
        const source = createCloudSessionSource({ ...options, createSession });
        return new CloudSessionManager({ sources: [source], defaultSourceId: 'cloud', cache, log });
      };
      const registry = new CloudSessionRegistry({
        attempts,
        createProvider: (binding, cache) =>
          new CloudSessionProvider(binding, {
            createSession: () => createManager(cache),
            context,
            occupancy: (task) => attempts.occupancy(task),
            waiting: ({ taskId }) => attempts.waiting(taskId),
            log,
            publishMs: 1,
          }),
      });
      return { attempts, registry };
    },
    directory,
    attachments: new CloudTaskFileService({
      access,
      pickFiles: async () => [],
      authorize: async () => {},
      confirmSession: async () => {},
    }),
    createOutputs: (assertTask) =>
      new CloudTaskOutputService({ access, assertTask, chooseFile: async () => null }),
    readModels: (window, asked, signal) => directory.models(window, { scope: asked }, signal),
    validateReferences: async () => {},
    releaseResources: () => {},
    readSessionPage: ({ scope: asked, taskId: sessionId }, cursor) =>
      createSessionApi({ apiBaseUrl, scope: asked, context, createSession }).getEvents(
        { sourceId: 'cloud', sessionId },
        { cursor },
      ),
    track: (event) => tracked.push(event),
    suggestions,
    writeMs,
  });
  onTestFinished(() => service.dispose());
  service.registerWindow(owner);

  const create = (text: string, fields: object = {}) =>
    service.createTask(owner, {
      scope,
      attemptId: `attempt-${text}`,
      draftId: 'draft',
      draftRevision: 1,
      text,
      attachmentIds: [],
      connectorIds: [],
      skillIds: [],
      ...fields,
    });
  const open = async (text: string) => {
    const { taskId = '' } = await create(text);
    const task = { scope, taskId };
    const snapshot = await service.openTask(owner, { ...task, subscriptionId: text });
    return { task, snapshot };
  };
  const switchIdentity = (): void => {
    current.scope = { ...scope, generation: 2 };
    changed.emit({ ...current });
  };
  return {
    backend,
    create,
    network,
    open,
    runner,
    service,
    suggestions,
    switchIdentity,
    tracked,
  };
}

test('a message with a file makes one task, although the answer is lost', async () => {
  const { create, network, runner, service } = await setUp();
  const context = { kind: 'create' as const, draftId: 'draft' };
  const file = path.join(temporaryDirectory(), 'a.txt');
  writeFileSync(file, 'a');
  const [attachment] = await service.attachments.selectSource(1, scope, context, { files: [file] });
  const list = (place: Parameters<typeof service.attachments.list>[2]) =>
    service.attachments.list(1, scope, place).map(({ status }) => status);
  await eventually(() => list(context)).toEqual(['ready']);

  let lost = 1;
  network.lose = (requested) => requested === SESSIONS_PATH && lost-- > 0;
  const deliveries: CloudDelivery[] = [];
  service.onDeliveryChanged(owner, (delivery) => deliveries.push(delivery));
  const result = await create('hello', { attachmentIds: [attachment!.id] });
  expect(result).toMatchObject({ resourceState: 'unknown', delivery: { state: 'unknown' } });
  await eventually(() => deliveries.at(-1)?.state).toBe('accepted');
  const { taskId = '' } = deliveries.at(-1)!;
  expect(runner.prompts).toEqual(['attempt-hello']);
  expect(list({ kind: 'task', taskId })).toEqual(['ready']);

  const task = { scope, taskId };
  const { view } = await service.openTask(owner, { ...task, subscriptionId: 's' });
  expect(view.projection.messages[0]?.parts).toMatchObject([
    { type: 'text', text: 'hello' },
    { type: 'resource', name: 'a.txt' },
  ]);
  expect((await service.sessionPage(owner, task)).events.length).toBeGreaterThan(0);
  // The page asks again with the same id.
  expect(await create('hello', { attachmentIds: [attachment!.id] })).toMatchObject({ taskId });
  expect(runner.prompts).toHaveLength(1);
});

test('a message that an earlier run has not delivered is delivered by this one', async () => {
  const { runner, service } = await setUp();
  new AttemptStore('owner').save({
    attemptId: 'left',
    operation: 'create',
    taskId: null,
    registeredAt: 1,
    draftRevision: 0,
    request: { prompt: [{ type: 'text', text: 'hello' }] },
    draft: null,
    projectAssignment: null,
    hasFailed: false,
    errorCode: null,
  });
  service.resume();
  await eventually(() => runner.prompts).toEqual(['left']);
  await eventually(() => new AttemptStore('owner').isEmpty()).toBe(true);
  expect(runner.prompts).toHaveLength(1);
});

test('what cannot be sent says that nothing has left', async () => {
  const { backend, create, runner, service, tracked } = await setUp({ writeMs: 2000 });
  const beforeRegistration = {
    cloudSubmissionPhase: 'before-registration',
    cloudAttemptId: 'attempt-a',
    cloudGeneration: '1',
  };
  await expect(create('a', { modeId: 'missing' })).rejects.toMatchObject({
    code: 'CAPABILITY_UNAVAILABLE',
    trpcDetails: beforeRegistration,
  });
  await expect(create('a', { thinkingLevel: 'high' })).rejects.toThrow('PROTOCOL_UNSUPPORTED');
  await expect(create('a', { attachmentIds: ['other'] })).rejects.toThrow('FORBIDDEN');

  const release = backend.faultInjector.hold({ path: '/api/chat-modes' });
  const waiting = create('a', { modeId: 'missing' });
  await eventually(() =>
    backend.faultInjector.received.filter(({ path: asked }) => asked === '/api/chat-modes'),
  ).toHaveLength(2);
  service.configurationChanged();
  await expect(waiting).rejects.toMatchObject({
    code: 'CAPABILITY_UNAVAILABLE',
    trpcDetails: beforeRegistration,
  });
  release();
  expect(runner.prompts).toEqual([]);
  expect(tracked.map(({ reason }) => reason)).toEqual([
    'CAPABILITY_UNAVAILABLE',
    'PROTOCOL_UNSUPPORTED',
    'FORBIDDEN',
    'CAPABILITY_UNAVAILABLE',
  ]);
});

test('a model suggests the next message once for each answer, if the user wants it', async () => {
  const { open, service, suggestions } = await setUp();
  const { task } = await open('one');
  const suggest = () => service.suggestMessage(owner, task);
  suggestions.isEnabled = () => false;
  expect(await suggest()).toBeNull();
  suggestions.isEnabled = () => true;
  suggestions.ask.mockRejectedValueOnce(new Error('no model'));
  expect(await suggest()).toBeNull();
  expect(await Promise.all([suggest(), suggest()])).toEqual(['one', 'one']);
  service.dismissSuggestion(owner, task);
  expect(await suggest()).toBeNull();
  const running = await open('wait');
  expect(await service.suggestMessage(owner, running.task)).toBeNull();
  expect(suggestions.ask).toHaveBeenCalledTimes(2);
  await expect(service.suggestMessage('2', task)).rejects.toThrow('FORBIDDEN');
});

test('a window that reloads begins anew, and others cannot use its tasks', async () => {
  const { open, service, tracked } = await setUp();
  const { task, snapshot } = await open('host');
  expect(snapshot.state).toBe('ready');
  const view = { ...task, subscriptionId: 'host' };
  await service.openTask(owner, view);
  expect(tracked).toMatchObject([{ result: 'success', task_id: task.taskId }]);

  service.registerWindow('2');
  const confirmationKey = snapshot.view.facts.activeInteractions[0]!.interactionKey;
  const answer = { ...task, confirmationKey, decision: 'approve' as const };
  await expect(service.respondConfirmation('2', answer)).rejects.toThrow('FORBIDDEN');
  await expect(service.stopTask('2', task)).rejects.toThrow('FORBIDDEN');
  service.admitScheduledTasks('2', scope, [task.taskId]);
  await service.stopTask('2', task);

  const source = service.captureTaskSource(owner, task);
  const ended = vi.fn<() => void>();
  source.subscribe(ended);
  expect(source.isActive()).toBe(true);
  service.reloadWindow(owner);
  expect(ended).toHaveBeenCalledTimes(1);
  expect(source.isActive()).toBe(false);
  expect(() => source.assertCurrent()).toThrow('STALE_CONTEXT');
  expect(() => service.getTaskSnapshot(owner, view)).toThrow('NOT_FOUND');
  // The draft of the message can still be found.
  expect(service.listCreateAttempts(owner, { scope }).items).toHaveLength(1);
  expect(await service.openTask(owner, view)).toMatchObject({ state: 'ready' });
});

test('an operation ends with the identity that started it, and its tasks are hidden', async () => {
  const { backend, create, open, runner, service, switchIdentity } = await setUp();
  const { task } = await open('wait');
  const release = backend.faultInjector.hold({ path: SESSIONS_PATH });
  const creating = create('late');
  const isCreating = () =>
    backend.faultInjector.received.filter(({ method }) => method === 'POST').length === 2;
  await eventually(isCreating).toBe(true);
  runner.cancel = async () => switchIdentity();
  const outcomes = await Promise.allSettled([service.stopTask(owner, task), creating]);
  release();
  expect(outcomes).toMatchObject([
    { reason: { code: 'STALE_CONTEXT' } },
    { reason: { code: 'STALE_CONTEXT' } },
  ]);
  const action = { kind: 'delete-session' as const, ...task };
  expect(await service.sidebarAction(owner, action)).toEqual({ scope, delivery: 'rejected' });
  const next = { ...task, scope: { ...scope, generation: 2 } };
  expect(() => service.captureTaskSource(owner, next)).toThrow('FORBIDDEN');
});

test('the files of an identity that has left are dropped before its first message too', async () => {
  const { service, switchIdentity } = await setUp();
  const file = path.join(temporaryDirectory(), 'a.txt');
  writeFileSync(file, 'a');
  const reported: string[] = [];
  service.attachments.onChanged(({ attachment }) => reported.push(attachment.status));
  const context = { kind: 'create' as const, draftId: 'draft' };
  await service.attachments.selectSource(1, scope, context, { files: [file] });
  service.admitScheduledTasks(owner, scope, ['run']);
  switchIdentity();
  expect(reported.at(-1)).toBe('removed');
  const next = { scope: { ...scope, generation: 2 }, taskId: 'run' };
  expect(() => service.captureTaskSource(owner, next)).toThrow('FORBIDDEN');
});

test('a task that is opened again is read from where it was left, but by another identity as a whole', async () => {
  const { backend, open, service, switchIdentity } = await setUp();
  const { task } = await open('one');
  const view = { ...task, subscriptionId: 'one' };
  const readState = () => service.getTaskSnapshot(owner, view).view.facts.turnState;
  await eventually(readState).toBe('completed');
  const reopen = async (asked: typeof view) => {
    service.closeTask(owner, asked);
    const { projection } = (await service.openTask(owner, asked)).view;
    expect(projection.messages).toHaveLength(2);
  };
  await reopen(view);
  switchIdentity();
  const next = { ...view, scope: { ...scope, generation: 2 } };
  await reopen(next);
  const cursors = backend.faultInjector.received
    .filter(({ path: asked }) => asked === `${SESSIONS_PATH}/${task.taskId}/events`)
    .map(({ query }) => new URLSearchParams(query).get('cursor'));
  // The log has the message, the answer and the end of the turn.
  expect(cursors).toEqual([null, '3', null]);
});

test('a message that was sent to a working task is delivered when its turn ends', async () => {
  const { open, runner, service } = await setUp();
  const { task } = await open('wait');
  const send = (attemptId: string) =>
    service.continueTask(owner, {
      ...task,
      attemptId,
      text: attemptId,
      attachmentIds: [],
      connectorIds: [],
      skillIds: [],
    });
  expect(await send('second')).toMatchObject({ state: 'unknown', errorCode: 'TASK_BUSY' });
  await service.stopTask(owner, task);
  const view = { ...task, subscriptionId: 'wait' };
  const read = () => service.getTaskSnapshot(owner, view);
  await eventually(() => read().view.facts.turnState).toBe('completed');
  expect(read().waiting).toMatchObject([{ text: 'second', isHeld: true }]);
  expect(runner.prompts).toHaveLength(1);
  service.resumeMessages(owner, task);
  await eventually(() => runner.prompts).toEqual(['attempt-wait', 'second']);
  await expect(
    service.withdrawMessage(owner, { ...task, attemptId: 'second' }),
  ).rejects.toMatchObject({ code: 'NOT_FOUND' });
});

test('a deleted task is gone for every window', async () => {
  const { open, service } = await setUp();
  const { task } = await open('done');
  const changes: object[] = [];
  service.invalidated.on((change) => changes.push(change));
  const source = service.captureTaskSource(owner, task);
  service.closeTask(owner, { subscriptionId: 'done' });
  const rename = { kind: 'rename' as const, title: 'New', ...task };
  expect(await service.sidebarAction(owner, rename)).toMatchObject({ delivery: 'accepted' });
  source.assertCurrent();
  await service.sidebarAction(owner, { kind: 'delete-session', ...task });
  expect(() => source.assertCurrent()).toThrow('STALE_CONTEXT');
  expect(changes).toEqual([
    { ...task, deleted: false },
    { ...task, deleted: true },
  ]);
});

test('a view receives only the messages that have changed', async () => {
  const { backend, open, service } = await setUp();
  const { task } = await open('one');
  const leaving = new AbortController();
  onTestFinished(() => leaving.abort());
  const changes = readTaskChanges(
    (listener) => service.onTaskChanged(owner, listener),
    leaving.signal,
  );
  const sent: string[][] = [];
  let merged: CloudSessionSnapshot | undefined;
  const reading = (async () => {
    for await (const change of changes) {
      sent.push(change.snapshot.view.projection.messages.map(({ messageId }) => messageId));
      merged = mergeTaskChange(merged, change);
    }
  })();
  const isDone = async (count: number): Promise<void> => {
    await eventually(() => merged?.view.projection.messages.length).toBe(count);
    await eventually(() => merged?.view.facts.turnState).toBe('completed');
  };
  backend.sessions.prompt('local', task.taskId, 'p2', [{ type: 'text', text: 'two' }]);
  await isDone(4);
  const first = merged!.view.projection.messages[0]!;
  sent.length = 0;
  backend.sessions.prompt('local', task.taskId, 'p3', [{ type: 'text', text: 'three' }]);
  await isDone(6);
  expect(sent.flat()).not.toContain(first.messageId);
  expect(merged!.view.projection.messages[0]).toBe(first);
  const view = { ...task, subscriptionId: 'one' };
  const whole = service.getTaskSnapshot(owner, view).view.projection;
  expect(merged!.view.projection).toEqual(whole);
  leaving.abort();
  await reading;
});

test('bound windows share one subscription, which ends with the last of them', () => {
  const tasks = {
    registerWindow: vi.fn<(owner: string) => void>(),
    reloadWindow: vi.fn<(owner: string) => void>(),
    closeWindow: vi.fn<(owner: string) => void>(),
  };
  const authorization = new Emitter();
  const binding = new CloudTaskWindowBinding({
    tasks,
    onAuthorizationChanged: authorization.on,
    cancelAdmission: () => {},
  });
  const heard: number[] = [];
  const bind = (id: number) => {
    const closed = new Emitter();
    const navigated = new Emitter();
    const window = { id, onClosed: closed.on, page: { onNavigated: navigated.on } };
    binding.bindCloudTaskWindow(window, () => heard.push(id));
    return { closed, navigated };
  };
  const [first, second] = [bind(1), bind(2)];
  authorization.emit();
  expect(heard).toEqual([1, 2]);
  first.navigated.emit();
  first.closed.emit();
  expect(tasks.reloadWindow.mock.calls).toEqual([['1']]);
  second.closed.emit();
  expect(tasks.closeWindow.mock.calls).toEqual([['1'], ['2']]);
  expect(authorization.hasListeners).toBe(false);
});
