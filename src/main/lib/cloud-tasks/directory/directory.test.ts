import { expect, onTestFinished, test, vi } from 'vitest';
import { NuvikWorkApiSession, type TokenSource } from '#main/auth/api/api-session.ts';
import { toPublicProjectId } from '#main/lib/device-sync/mobile-remote/project-ids.ts';
import { EchoRunner } from '#services/local-backend/sessions/test-runner.ts';
import { startTestBackend } from '#services/local-backend/test-backend.ts';
import { addressMapVariable } from '#shared/address-map.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { NOTIFY_SOCKET_PATH, type PromptBlock } from '#shared/cloud-sessions/protocol.ts';
import type { CloudDirectoryHead } from '#shared/cloud-tasks/directory.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { eventually } from '#test/eventually.ts';
import type { CloudScopeSnapshot } from '../connection/cloud-context.ts';
import { CloudTaskDirectoryService } from './cloud-task-directory-service.ts';

const text = (value: string): PromptBlock[] => [{ type: 'text', text: value }];
const scope = { runtimeId: 'test', generation: 1 };

async function setUp() {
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
  const power = { suspending: new Emitter(), resumed: new Emitter<{ asleepSince: number }>() };
  const requests: string[] = [];
  const notices: string[] = [];
  const lease = { token: accessToken, identityKey: 'local', scope };
  const directory = new CloudTaskDirectoryService({
    context: {
      acquireCredential: async () => ({ kind: 'ready', lease }),
      getScopeSnapshot: () => ({ ...current }),
      subscribeContext: changed.on,
    },
    configuration: () => ({
      apiBaseUrl: serviceOrigins.api,
      notifyWsUrl: serviceOrigins.api.replace('https:', 'wss:') + NOTIFY_SOCKET_PATH,
    }),
    accounts,
    reconnect: { baseDelay: 1, maxDelay: 20 },
    createSession: (config) =>
      new NuvikWorkApiSession({
        config,
        fetchImpl(input, init) {
          requests.push(`${init?.method} ${new URL(input as string).pathname}`);
          return backend.fetch(input, init);
        },
        resolveAuthManager: () => accounts,
      }),
    hasSchedules: async () => backend.schedules.hasActiveSchedules(),
    findLocalProjectId: (id) => (id === toPublicProjectId('garden') ? 'garden' : undefined),
    notify: ({ title, reason }) => notices.push(`${title}: ${reason}`),
    power: { onSuspending: power.suspending.on, onResumed: power.resumed.on },
    log,
  });
  onTestFinished(() => directory.dispose());
  let lastKey = 0;
  const { sessions } = backend;
  const nextKey = (): string => `k${++lastKey}`;
  return {
    backend,
    directory,
    notices,
    power,
    requests,
    create: (words: string) =>
      sessions.create('local', nextKey(), { prompt: text(words) }).session_id,
    prompt: (id: string, words: string) => sessions.prompt('local', id, nextKey(), text(words)),
    changeContext: (change: Partial<CloudScopeSnapshot>) => {
      Object.assign(current, change);
      changed.emit(current);
    },
  };
}

/** Reads the list as a window does, and keeps the last one. */
function follow(directory: CloudTaskDirectoryService, owner: string) {
  const closed = new AbortController();
  const window = { head: undefined as CloudDirectoryHead | undefined, close: () => closed.abort() };
  directory.registerWindow(owner);
  void (async () => {
    for await (const head of directory.followHead(owner, closed.signal)) window.head = head;
  })();
  return window;
}

const rowsOf = ({ head }: { head?: CloudDirectoryHead }) =>
  head?.items.map(({ title, status, unreadCount }) => `${title}: ${status} ${unreadCount}`).sort();

test('all windows see each change, although the connection is cut again and again', async () => {
  const { backend, create, directory, prompt, requests } = await setUp();
  const id = create('one');
  const [first, second] = [follow(directory, 'a'), follow(directory, 'b')];
  await eventually(() => rowsOf(first)).toEqual(['one: idle 1']);
  for (let round = 0; round < 20; round++) {
    prompt(id, 'again');
    if (round % 3 === 0) await new Promise((resolve) => setTimeout(resolve, round));
    backend.sockets.cut();
  }
  create('two?');
  backend.sockets.cut();
  const expected = ['one: idle 21', 'two?: action_required 1'];
  await eventually(() => rowsOf(first)).toEqual(expected);
  await eventually(() => rowsOf(second)).toEqual(expected);
  // Both windows share one request, and at most one is sent each second.
  expect(requests.filter((request) => request === 'GET /api/chat-sessions').length).toBeLessThan(
    10,
  );

  await directory.markRead('a', { scope, taskIds: [id] });
  const rename = { kind: 'rename', scope, taskId: id, title: 'Taxes' } as const;
  expect(await directory.sidebarAction('b', rename)).toEqual({ scope, delivery: 'accepted' });
  await eventually(() => rowsOf(first)).toEqual(['Taxes: idle 0', 'two?: action_required 1']);
  const choice = { kind: 'choose-model', scope, taskId: id, modeId: 'own' } as const;
  expect(await directory.sidebarAction('a', choice)).toMatchObject({ delivery: 'accepted' });
  await eventually(() => second.head?.items.map(({ modeId }) => modeId)).toContain('own');
  const deletion = { kind: 'delete-session', scope, taskId: id } as const;
  expect(await directory.sidebarAction('a', deletion)).toMatchObject({ delivery: 'accepted' });
  await eventually(() => second.head).toMatchObject({ removedIds: [id] });
  expect(await directory.sidebarAction('a', deletion)).toMatchObject({ delivery: 'rejected' });
});

test('a list that nobody looks at costs no request', async () => {
  const { backend, create, directory, power, requests } = await setUp();
  const id = create('one');
  const session = backend.sessions.require('local', id);
  const window = follow(directory, 'a');
  await eventually(() => directory.notifications.isConnected).toBe(true);
  await eventually(() => rowsOf(window)).toEqual(['one: idle 1']);
  power.suspending.emit();
  await new Promise((resolve) => setTimeout(resolve, 1100));
  requests.length = 0;
  session.update({ name: 'asleep' });
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(requests).toEqual([]);
  power.resumed.emit({ asleepSince: 0 });
  await eventually(() => rowsOf(window)).toEqual(['asleep: idle 1']);
  window.close();
  await eventually(() => directory.notifications.isConnected).toBe(false);
  requests.length = 0;
  session.update({ name: 'unseen' });
  await new Promise((resolve) => setTimeout(resolve, 1100));
  expect(requests).toEqual([]);
});

test('tells once of each task that ends or asks, also after a lost connection and without a window', async () => {
  const { backend, create, directory, notices, prompt } = await setUp();
  const id = create('forever');
  const window = follow(directory, 'a');
  await eventually(() => rowsOf(window)).toEqual(['forever: running 0']);
  window.close();
  directory.releaseWindow('a');
  await eventually(() => directory.notifications.isConnected).toBe(true);
  const session = backend.sessions.require('local', id);
  const finish = (): void => {
    session.append({ id: session.turn.turnId, result: { stopReason: 'end_turn' } });
  };
  for (let round = 1; round <= 5; round++) {
    backend.sockets.cut();
    if (round % 2) await eventually(() => directory.notifications.isConnected).toBe(true);
    finish();
    await eventually(() => notices).toHaveLength(round);
    prompt(id, 'forever');
    directory.refresh.observe(id, 'active', false);
  }
  await backend.sessions.cancel('local', id);
  await eventually(() => directory.notifications.isConnected).toBe(false);
  expect(notices).toEqual(Array<string>(5).fill('forever: finished'));

  notices.length = 0;
  prompt(id, 'forever');
  directory.refresh.observe(id, 'active', false);
  await eventually(() => directory.notifications.isConnected).toBe(true);
  create('Which?');
  create('fail');
  await eventually(() => [...notices].sort()).toEqual(['Which?: waiting', 'fail: failed']);
});

test('tells of the first run of a schedule, although it begins when no window is open', async () => {
  const { backend, directory, notices } = await setUp();
  const window = follow(directory, 'a');
  await eventually(() => rowsOf(window)).toEqual([]);
  const payload = { delivery_mode: 'isolated', prompt: 'report' } as const;
  const schedule = backend.schedules.create(
    'local',
    {
      name: 'Report',
      description: '',
      trigger: { kind: 'cron', spec: { expr: '0 0 1 1 *', tz: 'UTC' } },
      target: { kind: 'cloud_session', payload },
    },
    false,
  );
  window.close();
  directory.releaseWindow('a');
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(directory.notifications.isConnected).toBe(true);
  backend.schedules.runNow(schedule);
  await eventually(() => notices).toEqual(['Report: finished']);
});

test('nothing of an identity remains when another one takes its place', async () => {
  const { changeContext, create, directory, requests } = await setUp();
  const id = create('secret');
  const window = follow(directory, 'a');
  await eventually(() => rowsOf(window)).toEqual(['secret: idle 1']);
  const page = { scope, section: 'recent', offset: 0, limit: 10 } as const;
  expect(await directory.feed('a', page)).toMatchObject({ hasMore: false, items: [{}] });
  const stale = { code: 'STALE_CONTEXT' };
  const reading = directory.feed('a', page);
  const deleting = directory.sidebarAction('a', { kind: 'delete-session', scope, taskId: id });
  const next = { ...scope, generation: 2 };
  changeContext({ scope: next });
  await expect(reading).rejects.toMatchObject(stale);
  expect(await deleting).toMatchObject({ scope, delivery: 'unknown' });
  await eventually(() => window.head).toMatchObject({ scope: next, items: [], revision: 0 });
  await expect(directory.get('a', { scope, taskId: id })).rejects.toMatchObject(stale);
  expect(directory.notifications.isConnected).toBe(false);
  requests.length = 0;
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(requests).toEqual([]);
  const again = follow(directory, 'a');
  await eventually(() => rowsOf(again)).toBeDefined();
  await eventually(() => requests).toContain('GET /api/chat-sessions');
});

test('reads of a window end when it reloads, and equal reads share one request', async () => {
  const { backend, create, directory, requests } = await setUp();
  const taskId = create('one');
  for (const owner of ['a', 'b']) directory.registerWindow(owner);
  const [reloaded, kept] = [
    directory.get('a', { scope, taskId }),
    directory.get('b', { scope, taskId }),
  ];
  directory.releaseWindow('a');
  directory.registerWindow('a');
  await expect(reloaded).rejects.toMatchObject({ code: 'STALE_CONTEXT' });
  expect(await kept).toMatchObject({ scope, task: { ref: { id: taskId }, title: 'one' } });
  expect(requests).toHaveLength(1);
  const sessionIds = [taskId, 'gone'];
  expect(await directory.sessionPresence('a', { scope, sessionIds })).toEqual({
    scope,
    sessionIds: [taskId],
  });
  await expect(directory.get('a', { scope, taskId: 'gone' })).rejects.toMatchObject({
    code: 'NOT_FOUND',
  });
  await backend.close();
  const action = { kind: 'pin', scope, taskId, isPinned: true } as const;
  expect(await directory.sidebarAction('a', action)).toEqual({ scope, delivery: 'unknown' });
  await expect(directory.models('a', { scope })).rejects.toMatchObject({
    code: 'NETWORK_UNAVAILABLE',
  });
});

test('a task belongs to a project, which each computer knows by an id of its own', async () => {
  const { backend, create, directory } = await setUp();
  const taskId = create('one');
  const window = follow(directory, 'a');
  const projects = () => window.head?.items.map(({ projectId }) => projectId);
  await eventually(projects).toEqual([undefined]);
  const moveTo = async (projectId: string | null): Promise<void> => {
    const action = { kind: 'move', scope, taskId, projectId } as const;
    expect(await directory.sidebarAction('a', action)).toEqual({ scope, delivery: 'accepted' });
  };
  await moveTo('garden');
  await eventually(projects).toEqual(['garden']);
  expect(backend.sessions.require('local', taskId).record.projectId).toBe(
    toPublicProjectId('garden'),
  );
  // The project of another computer keeps the id under which the sidebar lists it.
  backend.sessions.require('local', taskId).update({ projectId: 'prj_elsewhere' });
  await eventually(projects).toEqual(['prj_elsewhere']);
  await moveTo(null);
  await eventually(projects).toEqual([undefined]);
});
