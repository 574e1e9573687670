import { randomUUID } from 'node:crypto';
import path from 'node:path';
import { expect, test } from 'vitest';
import { DASHBOARD_PAGE_SIZE } from '#shared/dashboards/records.ts';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { DashboardService, type FoundConversation } from './dashboard-service.ts';
import type { RefreshTask } from './refresh-task.ts';
import { executeDashboardStorage } from './storage/execute-storage.ts';
import { LocalDashboardRepository } from './storage/repository.ts';
import { writeDashboardSource } from './storage/snapshots.ts';

const sales = { chatId: 'chat-sales', subChatId: 'sub-sales' };
const nightly = { chatId: 'chat-night', subChatId: 'sub-night', isScheduledRun: true };

function setUp() {
  const directory = temporaryDirectory();
  const root = path.join(directory, 'dashboards');
  const assertActive = (): void => {};
  const repository = new LocalDashboardRepository({ root, assertActive, log: silentLogger });
  const state = { isEnabled: true };
  const conversations = new Map<string, FoundConversation>(
    [sales, nightly].map(({ chatId, subChatId }) => [
      chatId,
      { chatId, subChatId, isArchived: false },
    ]),
  );
  const tasks = new Map<string, RefreshTask>();
  const service = new DashboardService({
    repository,
    isEnabled: () => state.isEnabled,
    getTask: async (taskId) => tasks.get(taskId),
    getTaskConversation: async () => sales,
    getConversation: async (chatId) => conversations.get(chatId),
  });
  let sources = 0;
  const publish = async (text: string, id?: string): Promise<string> => {
    const dir = path.join(directory, `source-${(sources += 1)}`);
    const content = { blocks: [{ type: 'text' as const, text }] };
    await writeDashboardSource(dir, { name: 'Sales', content }, id && repository.directory(id));
    const guard = { root, assertActive, workspaces: [directory] };
    const result = id
      ? await executeDashboardStorage({ operation: 'update', id, dir, expectedVersion: 1 }, guard)
      : await executeDashboardStorage({ operation: 'create', dir }, guard);
    if (!result.ok) throw new Error(result.error.message);
    return result.dashboard_id;
  };
  /** Attaches a task that refreshes the dashboard. */
  const attach = async (id: string, changes: Partial<RefreshTask> = {}): Promise<RefreshTask> => {
    const task: RefreshTask = {
      id: '0195c0de-0000-7000-8000-000000000001',
      sessionNamespace: 'ecommerce',
      message: `Refresh ${id}`,
      enabled: true,
      schedule: { kind: 'every', everyMs: 60_000 },
      directories: [],
      ...changes,
    };
    tasks.set(task.id, task);
    await repository.transaction(async () =>
      repository.attachTask(await repository.get(id), task.id, assertActive),
    );
    return task;
  };
  return { service, repository, state, conversations, tasks, publish, attach };
}

test('pages through the dashboards without losing or repeating one', async () => {
  const { service, repository, publish } = setUp();
  expect(await service.read()).toMatchObject({ dashboards: [], total: 0, nextCursor: null });
  const item = await repository.get(await publish('Hello'));
  const listed = Array.from({ length: DASHBOARD_PAGE_SIZE + 1 }, (_, index) => ({
    ...item,
    id: randomUUID(),
    // Two at a time were created together.
    createdAt: new Date(1e12 + Math.floor(index / 2) * 1000).toISOString(),
  }));
  repository.list = async () => listed.slice(1);
  expect((await service.read()).nextCursor).toBeNull();
  repository.list = async () => listed;
  const ids = new Set(listed.map(({ id }) => id));
  const first = await service.read();
  const second = await service.read({ cursor: first.nextCursor });
  expect(second).toMatchObject({ total: ids.size, nextCursor: null });
  expect(second.dashboards).toHaveLength(1);
  const all = [...first.dashboards, ...second.dashboards];
  expect(new Set(all.map(({ id }) => id))).toEqual(ids);
  const times = all.map(({ createdAt }) => createdAt);
  expect(times).toEqual(times.toSorted().reverse());
  const [oldest] = (await service.read({ sort: 'oldest' })).dashboards;
  expect(oldest!.createdAt).toBe(times.at(-1));
});

test('a refresh keeps the dashboard with the conversation that has made it, while that exists', async () => {
  const { service, repository, conversations, publish } = setUp();
  const id = await publish('Monday');
  expect((await service.show(id, sales)).conversationStatus).toBe('available');

  const prepared = await service.prepareContentChange(id);
  await publish('Tuesday', id);
  expect((await service.show(id, nightly, undefined, prepared)).item).toMatchObject(sales);

  conversations.delete(sales.chatId);
  expect(await service.detail(await repository.get(id))).toMatchObject({
    conversation: null,
    conversationStatus: 'missing',
  });
  expect((await service.show(id, nightly)).item.chatId).toBe(nightly.chatId);
});

test('refuses a change that another conversation has overtaken, and everything once it is disabled', async () => {
  const { service, state, publish } = setUp();
  const id = await publish('Monday');
  const prepared = await service.prepareContentChange(id);
  await service.show(id, nightly);
  await expect(service.show(id, sales, undefined, prepared)).rejects.toThrow('conflict');
  await expect(service.show(id, sales, () => false)).rejects.toThrow('disabled');
  state.isEnabled = false;
  await expect(service.read()).rejects.toThrow('disabled');
});

test('says what refreshes a dashboard, also after the task has changed', async () => {
  const { service, repository, tasks, publish, attach } = setUp();
  const id = await publish('Monday');
  const view = async () => service.view(await repository.get(id));
  const task = await attach(id);
  expect(await view()).toMatchObject({ taskId: task.id, schedulePaused: false });
  expect(await service.updateConversation(await repository.get(id))).toMatchObject(sales);

  tasks.set(task.id, { ...task, message: 'Water the plants' });
  expect(await view()).toMatchObject({ taskId: null, scheduleRetargeted: true });
  expect(await service.updateConversation(await repository.get(id))).toBeUndefined();
  tasks.clear();
  expect(await view()).toMatchObject({ taskId: null });
});
