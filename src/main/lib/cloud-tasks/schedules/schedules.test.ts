import { expect, onTestFinished, test } from 'vitest';
import { EchoRunner } from '#services/local-backend/sessions/test-runner.ts';
import { startTestBackend } from '#services/local-backend/test-backend.ts';
import type { CloudScheduleDefinition, SchedulerAction } from '#shared/cloud-schedules/records.ts';
import { sameCloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { eventually } from '#test/eventually.ts';
import { CloudTaskError } from '../connection/cloud-task-error.ts';
import { CloudScheduledTaskService } from './cloud-scheduled-task-service.ts';

const scope = { runtimeId: 'runtime', generation: 1 };
const hourNs = 3_600_000_000_000n;
const startFrom = '2027-01-01T00:00:00.000Z';
const report: CloudScheduleDefinition = {
  name: 'Report',
  prompt: 'write it',
  trigger: { kind: 'every', intervalNs: 200n * 24n * hourNs, startFrom },
};

type Send = () => Promise<Response>;

async function setUp() {
  const backend = await startTestBackend({ taskRunner: new EchoRunner() });
  onTestFinished(() => backend.close());
  const { accessToken: token, identity } = backend.signIn();
  const current = { scope, ready: true, now: Date.now(), isOffline: false };
  const admitted: string[] = [];
  const requests: string[] = [];
  const held: string[] = [];
  /** A test replaces `intercept` to disturb requests. */
  const network = { intercept: (_method: string, send: Send): Promise<Response> => send() };
  const service = new CloudScheduledTaskService({
    context: {
      getScopeSnapshot: () => current,
      getCredentialRevision: () => 1,
      isCurrent: (lease) => sameCloudScope(lease.scope, current.scope),
      acquireSchedulerCredential: async () => ({
        kind: 'ready',
        lease: { token, identityKey: 'identity', scope: current.scope },
        owner: { userId: identity.userId },
      }),
    },
    configuration: () => ({ apiBaseUrl: serviceOrigins.api }),
    fetch: (url, init) => {
      const { pathname, search } = new URL(url as string);
      const method = init?.method ?? 'GET';
      requests.push(`${method} ${pathname.replace('/api/scheduler/v1', '')}${search}`);
      return network.intercept(method, () => backend.fetch(url, init));
    },
    admitSessions: (_window, _scope, ids) => void admitted.push(...ids),
    listModes: async () => {
      if (current.isOffline) throw new CloudTaskError('NETWORK_UNAVAILABLE');
      return ['fast'];
    },
    holdAttachments: (_window, _scope, items) => {
      held.push(...items.map(({ id }) => id));
      const attachments = items.map(({ id }) => ({ fileName: `${id}.txt`, jupaId: `/in/${id}` }));
      return { attachments, release: () => void held.splice(0) };
    },
    now: () => current.now,
  });
  service.registerWindow('1', 'first');
  service.registerWindow('2', 'first');
  const create = (definition = report, window = '1') => {
    const { operationId } = service.prepare(window, { scope, kind: 'create' });
    return service.create(window, { scope, operationId, definition });
  };
  const manage = (action: SchedulerAction, taskId: string, change?: object) => {
    const { operationId } = service.prepare('1', { scope, kind: action, taskId });
    return service.manage('1', { scope, operationId, taskId, action, ...change });
  };
  const list = async () => (await service.directory.list('1', { scope, page: 1, size: 10 })).items;
  return { backend, service, network, requests, admitted, held, current, create, manage, list };
}

test('the user creates, runs, edits, pauses and deletes a schedule', async () => {
  const { service, admitted, create, manage, list } = await setUp();
  const { delivery, taskId = '' } = await create();
  expect(delivery).toBe('confirmed');
  expect(await list()).toMatchObject([{ ...report, id: taskId, supported: true }]);

  expect(await manage('run-once', taskId)).toMatchObject({ delivery: 'confirmed' });
  const readRuns = () => service.directory.executions('2', { scope, taskId, limit: 10 });
  await eventually(async () => (await readRuns()).items).toMatchObject([{ status: 'completed' }]);
  const [run] = (await readRuns()).items;
  expect(admitted).toContain(run!.sessionId);
  const { id: executionId, scheduledAt } = run!;
  expect(
    await service.directory.execution('1', { scope, taskId, executionId, scheduledAt }),
  ).toEqual({
    kind: 'found',
    execution: run,
  });
  expect(
    await service.directory.sessions('1', { scope, taskId, offset: 0, limit: 10 }),
  ).toMatchObject({
    items: [{ sessionId: run!.sessionId, executionCount: 1n }],
    totalCount: 1n,
  });

  const { baselineId } = await service.directory.get('1', { scope, taskId });
  const trigger = { kind: 'every', intervalNs: hourNs, startFrom: '2027-05-05T00:00:00Z' } as const;
  const definition = { ...report, trigger };
  await manage('update', taskId, { change: { definition, baselineId } });
  expect(await list()).toMatchObject([{ trigger: { intervalNs: hourNs, startFrom } }]);
  expect(await service.directory.peek('1', { scope, taskId, baselineId })).toMatchObject({
    changed: true,
  });
  // Another editor must not overwrite this change.
  await expect(manage('update', taskId, { change: { definition, baselineId } })).rejects.toThrow(
    'CONFLICT',
  );

  await manage('pause', taskId);
  await expect(manage('run-once', taskId)).rejects.toThrow('CONFLICT');
  await manage('delete', taskId);
  const gone = { missing: true, changed: true };
  expect(await service.directory.peek('1', { scope, taskId, baselineId })).toEqual(gone);
});

test('says why a model could not be checked, and saves nothing', async () => {
  const { current, create, list } = await setUp();
  await expect(create({ ...report, modeId: 'slow' })).rejects.toThrow('CAPABILITY_UNAVAILABLE');
  current.isOffline = true;
  await expect(create({ ...report, modeId: 'fast' })).rejects.toThrow('NETWORK_UNAVAILABLE');
  expect(await list()).toEqual([]);
});

test('each run gets the files of its schedule', async () => {
  const { backend, service, held, manage } = await setUp();
  const { operationId } = service.prepare('1', { scope, kind: 'create' });
  const files = { draftId: 'draft', attachmentIds: ['notes'] };
  const created = service.create('1', { scope, operationId, definition: report, ...files });
  const { taskId = '' } = await created;
  expect(held).toEqual([]);
  await manage('run-once', taskId);
  const { task } = await service.directory.get('1', { scope, taskId });
  expect(task.fileNames).toEqual(['notes.txt']);
  const { log } = backend.sessions.require('local', task.latestExecution?.sessionId);
  const link = { type: 'resource_link', name: 'notes.txt', uri: '/in/notes' };
  expect(JSON.parse(log.read(0)[0]!)).toMatchObject({
    params: { prompt: [{ type: 'text', text: report.prompt }, link] },
  });
});

test('a change whose answer is lost stays unknown until somebody has looked', async () => {
  const { service, network, create, list } = await setUp();
  network.intercept = async (method, send) => {
    const response = await send();
    if (method === 'POST') throw new TypeError('fetch failed');
    return response;
  };
  expect(await create()).toMatchObject({ delivery: 'unknown' });
  expect(await list()).toHaveLength(1);
  service.closeWindow('1');
  const { items } = service.operationList('2', { scope, offset: 0, limit: 10 });
  expect(items).toMatchObject([{ kind: 'create', state: 'unknown' }]);
  expect(() => service.prepare('2', { scope, kind: 'create' })).toThrow('TASK_BUSY');
  service.dismiss('2', { scope, operationId: items[0]!.operationId });
  service.prepare('2', { scope, kind: 'create' });
});

test('a second change of the same task waits for the first', async () => {
  const { service, network, create, manage } = await setUp();
  const { taskId = '' } = await create();
  let answer: (() => void) | undefined;
  network.intercept = async (method, send) => {
    if (method === 'POST') await new Promise<void>((resolve) => (answer = resolve));
    return send();
  };
  const first = manage('pause', taskId);
  await eventually(() => answer).toBeDefined();
  await expect(manage('resume', taskId)).rejects.toThrow('TASK_BUSY');
  const pending = service.operationList('1', { scope, offset: 0, limit: 10 }).items;
  const { operationId } = pending.find(({ state }) => state === 'pending')!;
  expect(() => service.dismiss('1', { scope, operationId })).toThrow('TASK_BUSY');
  answer?.();
  expect(await first).toMatchObject({ delivery: 'confirmed' });
});

test('an answer never reaches a window that has reloaded, or another identity', async () => {
  const { service, network, current, list } = await setUp();
  const during = (change: () => void) => {
    network.intercept = (_method, send) => (change(), send());
    return list();
  };
  await expect(during(() => service.registerWindow('1', 'second'))).rejects.toThrow('ABORTED');
  await expect(during(() => service.closeWindow('1'))).rejects.toThrow('FORBIDDEN');
  service.registerWindow('1', 'third');
  await expect(during(() => (current.scope = { ...scope, generation: 2 }))).rejects.toThrow(
    'STALE_CONTEXT',
  );
});

test('baselines expire unless an editor holds them, and their number is limited', async () => {
  const { service, current, create } = await setUp();
  const { taskId = '' } = await create();
  const held = await service.directory.get('1', { scope, taskId, retainBaseline: true });
  const { baselineId } = await service.directory.get('1', { scope, taskId });
  current.now += 300_000;
  const peek = (id: string) => service.directory.peek('1', { scope, taskId, baselineId: id });
  await expect(peek(baselineId)).rejects.toThrow('CONFLICT');
  expect(await peek(held.baselineId)).toMatchObject({ missing: false, changed: false });
  for (let count = 1; count < 100; count++) await service.directory.get('1', { scope, taskId });
  await expect(service.directory.get('1', { scope, taskId })).rejects.toThrow('CAPACITY_EXCEEDED');
});

test('refreshes share one request until something changes', async () => {
  const { service, requests, create } = await setUp();
  const refresh = (window: string) =>
    service.directory.list(window, { scope, page: 1, size: 10, background: true });
  await refresh('1');
  await refresh('2');
  expect(requests).toEqual(['GET /tasks?page=1&size=10']);
  await create();
  expect((await refresh('2')).items).toHaveLength(1);
});
