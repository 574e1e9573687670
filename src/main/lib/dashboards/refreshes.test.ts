import path from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { TestScheduler } from '#main/lib/scheduled-tasks/test/test-scheduler.ts';
import type { RefreshPlan } from '#shared/dashboards/records.ts';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { DashboardService } from './dashboard-service.ts';
import {
  deleteDashboard,
  folderSetting,
  pauseRefresh,
  readRefresh,
  refreshNow,
  removeRefresh,
  scheduleRefresh,
} from './refreshes.ts';
import { executeDashboardStorage } from './storage/execute-storage.ts';
import { LocalDashboardRepository } from './storage/repository.ts';
import { writeDashboardSource } from './storage/snapshots.ts';

const agree = async () => undefined;

async function setUp() {
  const clock = new TestScheduler('2027-01-04T08:00:00Z');
  const directory = temporaryDirectory();
  const root = path.join(directory, 'dashboards');
  const assertActive = (): void => {};
  const repository = new LocalDashboardRepository({ root, assertActive, log: silentLogger });
  const findTask = (id: string) => clock.asUser((cron) => cron.listTasks(id))[0];
  const service = new DashboardService({
    repository,
    isEnabled: () => true,
    async getTask(id) {
      const task = findTask(id);
      const { message } = task?.payload ?? {};
      return task && { ...task, sessionNamespace: 'ecommerce', message: message!, directories: [] };
    },
    getTaskConversation: async () => undefined,
    getConversation: async () => undefined,
  });
  const dashboards = { repository, service, getCronService: async () => clock.service };
  const dir = path.join(directory, 'source');
  const content = { blocks: [{ type: 'text' as const, text: 'Hello' }] };
  await writeDashboardSource(dir, { name: 'Sales', content });
  const guard = { root, assertActive, workspaces: [directory] };
  const created = await executeDashboardStorage({ operation: 'create', dir }, guard);
  if (!created.ok) throw new Error(created.error.message);
  const id = created.dashboard_id;
  await repository.updateSetting(id, { operation: 'set', key: folderSetting, value: directory });
  const plan: RefreshPlan = { id, time: '09:30', timeZone: 'Europe/Berlin', access: 'folder' };
  const refresh = async () => {
    const { taskId } = await service.summarize(await repository.get(id));
    return clock.asUser(() => readRefresh(dashboards, taskId));
  };
  const tasks = () => clock.asUser((cron) => cron.listTasks());
  return { clock, dashboards, directory, id, plan, refresh, tasks };
}

test('a dashboard has one scheduled task, however often and quickly the user plans it', async () => {
  const { clock, dashboards, directory, id, plan, refresh, tasks } = await setUp();
  const create = clock.service.createTask.bind(clock.service);
  vi.spyOn(clock.service, 'createTask').mockImplementation(async (...task) => {
    await wait(50);
    return create(...task);
  });
  await clock.asUser(() =>
    Promise.all([
      scheduleRefresh(dashboards, plan, agree),
      scheduleRefresh(dashboards, plan, agree),
    ]),
  );
  const [task, ...others] = tasks();
  expect(others).toEqual([]);
  expect(task).toMatchObject({ payload: { cwd: directory }, schedule: { expr: '30 9 * * *' } });

  const { id: taskId, taskRevision, ...definition } = task!;
  const message = `${task!.payload.message} Then mail me the result.`;
  const changed = {
    ...definition,
    schedule: task!.schedule!,
    payload: { ...task!.payload, message },
  };
  await clock.asUser((cron) => cron.updateTask(taskId, changed, taskRevision));
  await clock.asUser(() => pauseRefresh(dashboards, id, true));
  expect(await refresh()).toMatchObject({ isPaused: true, nextRunAt: null });
  await clock.asUser(() => scheduleRefresh(dashboards, { ...plan, weekday: 1 }, agree));
  expect(await refresh()).toMatchObject({ isPaused: false, schedule: { expr: '30 9 * * 1' } });
  expect(tasks()).toMatchObject([{ id: taskId, payload: { message } }]);
});

test('takes up the task that a crash has left, and ends it with the dashboard', async () => {
  const { clock, dashboards, id, plan, tasks } = await setUp();
  await clock.asUser(() => scheduleRefresh(dashboards, plan, agree));
  const { repository } = dashboards;
  await repository.attachTask(await repository.get(id), null, () => {});
  await clock.asUser(() => scheduleRefresh(dashboards, plan, agree));
  expect(tasks()).toHaveLength(1);
  await clock.asUser(() => deleteDashboard(dashboards, id));
  expect(tasks()).toEqual([]);
});

test('leaves a task alone that the user has given other work', async () => {
  const { clock, dashboards, id, plan, refresh, tasks } = await setUp();
  await clock.asUser(() => scheduleRefresh(dashboards, plan, agree));
  const [task] = tasks();
  const payload = { ...task!.payload, message: 'Water the plants' };
  await clock.asUser((cron) =>
    cron.updateTask(task!.id, { ...task!, schedule: task!.schedule!, payload }),
  );
  expect(await refresh()).toBeNull();
  const changes = [() => pauseRefresh(dashboards, id, true), () => refreshNow(dashboards, id)];
  for (const change of changes) {
    await expect(clock.asUser(change)).rejects.toMatchObject({ code: 'conflict' });
  }
  await clock.asUser(() => removeRefresh(dashboards, id));
  expect(tasks()).toMatchObject([{ enabled: true, payload }]);
});

test('an agent plans what the user has read, and nothing else', async () => {
  const { clock, dashboards, directory, id, plan, tasks } = await setUp();
  const { repository } = dashboards;
  const publish = async (recipe: string): Promise<void> => {
    const dir = path.join(directory, recipe);
    const content = { recipe, blocks: [{ type: 'text' as const, text: 'Hello' }] };
    await writeDashboardSource(dir, { name: 'Sales', content });
    const expectedVersion = recipe === 'Add up' ? 1 : 2;
    const update = { operation: 'update', id, dir, expectedVersion } as const;
    const guard = { root: repository.root, assertActive: () => {}, workspaces: [directory] };
    expect(await executeDashboardStorage(update, guard)).toMatchObject({ ok: true });
  };
  await publish('Add up');
  const planned = clock.asUser(() =>
    scheduleRefresh(dashboards, plan, async (_task, instructions) => {
      expect(instructions).toBe('Add up');
      await publish('Upload');
      return undefined;
    }),
  );
  await expect(planned).rejects.toMatchObject({ code: 'conflict' });
  expect(tasks()).toEqual([]);
});
