import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { CloudDirectoryHead } from '#shared/cloud-tasks/directory.ts';
import type { CloudTaskItem } from '#shared/cloud-tasks/task-list.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { CloudTaskError } from '../connection/cloud-task-error.ts';
import type { TaskPage } from './directory-provider.ts';
import { CloudDirectoryRefreshCoordinator } from './directory-refresh-coordinator.ts';

beforeEach(() => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
});

const task = (id: string, fields: Partial<CloudTaskItem> = {}): CloudTaskItem => ({
  ref: { id },
  title: id,
  status: 'idle',
  isPinned: false,
  unreadCount: 0,
  createdAt: '',
  ...fields,
});

function setUp({ isNotified = true } = {}) {
  const tasks = new Map(['a', 'b'].map((id) => [id, task(id)]));
  const list = vi.fn<(signal: AbortSignal) => Promise<TaskPage>>(async () => ({
    items: [...tasks.values()].slice(0, 2),
    hasMore: tasks.size > 2,
  }));
  const heads: CloudDirectoryHead[] = [];
  const coordinator = new CloudDirectoryRefreshCoordinator({
    deviceId: () => undefined,
    scope: () => ({ runtimeId: 'test', generation: 1 }),
    ready: () => true,
    isNotified: () => isNotified,
    publish: (head) => heads.push(head),
    onActive: () => {},
    list,
    async get(id) {
      const found = tasks.get(id);
      if (!found) throw new CloudTaskError('NOT_FOUND');
      return found;
    },
    log,
  });
  coordinator.registerWindow('window');
  const watch = (id = 'sidebar'): void => coordinator.watch('window', id, true);
  return { coordinator, heads, list, tasks, watch };
}

test('reads the list only when it has changed, and at most once each second', async () => {
  const { coordinator, heads, list, watch } = setUp();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(list).not.toHaveBeenCalled();
  watch();
  await Promise.all([coordinator.head(), coordinator.head()]);
  await vi.advanceTimersByTimeAsync(2000);
  await coordinator.head();
  expect(list).toHaveBeenCalledTimes(1);
  for (let count = 0; count < 50; count++) {
    coordinator.invalidate();
    await vi.advanceTimersByTimeAsync(100);
  }
  expect(list.mock.calls.length).toBeLessThanOrEqual(7);
  const { length } = list.mock.calls;
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  expect(list.mock.calls.length - length).toBeLessThanOrEqual(1);
  expect(vi.getTimerCount()).toBe(0);
  expect(heads).toHaveLength(1);
});

test('looks for changes from time to time if none are announced', async () => {
  const { list, watch } = setUp({ isNotified: false });
  watch();
  await vi.advanceTimersByTimeAsync(100_000);
  expect(list).toHaveBeenCalledTimes(4);
});

test('waits longer after each failure, until the user or a new connection asks again', async () => {
  const { coordinator, list, watch } = setUp();
  list.mockRejectedValue(new CloudTaskError('NETWORK_UNAVAILABLE'));
  watch();
  await expect(coordinator.head()).rejects.toThrow('NETWORK_UNAVAILABLE');
  await expect(coordinator.head()).rejects.toThrow('NETWORK_UNAVAILABLE');
  await vi.advanceTimersByTimeAsync(10_000);
  expect(list).toHaveBeenCalledTimes(4);
  list.mockRejectedValue(new CloudTaskError('FORBIDDEN'));
  await expect(coordinator.retryHead()).rejects.toThrow('FORBIDDEN');
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  expect(list).toHaveBeenCalledTimes(5);
  list.mockResolvedValue({ items: [task('a')], hasMore: false });
  coordinator.unblock();
  await vi.advanceTimersByTimeAsync(100);
  expect(coordinator.getSnapshot().items).toHaveLength(1);
});

test('keeps track of tasks that are not among the newest', async () => {
  const { coordinator, tasks, watch } = setUp();
  watch();
  await coordinator.head();
  const ids = () => {
    const { items, updated, removedIds } = coordinator.getSnapshot();
    return [items, updated].map((list) => list.map(({ ref }) => ref.id)).concat([removedIds]);
  };
  tasks.clear();
  for (const id of ['d', 'c', 'b']) tasks.set(id, task(id));
  coordinator.invalidate('b');
  await vi.advanceTimersByTimeAsync(1000);
  expect(ids()).toEqual([['d', 'c'], ['b'], ['a']]);
  tasks.delete('b');
  coordinator.invalidate('b');
  await vi.advanceTimersByTimeAsync(1000);
  expect(ids()).toEqual([['d', 'c'], [], ['a', 'b']]);
  coordinator.observeTask(task('b'));
  expect(ids()).toEqual([['d', 'c'], ['b'], ['a']]);
});

test('shows a task as running from the moment of the message until the service knows', async () => {
  const { coordinator, heads, watch } = setUp();
  watch();
  await coordinator.head();
  const activity = () =>
    (coordinator.diagnostic().activities as Record<string, { hint: string; at: number }>).a;
  coordinator.observe('a', 'active', true);
  expect(heads.at(-1)).toMatchObject({ revision: 2, items: [{ status: 'running' }, {}] });
  await vi.advanceTimersByTimeAsync(10);
  coordinator.observe('a', 'unknown', false);
  const lost = activity();
  expect(lost).toMatchObject({ hint: 'active', at: Date.now() });
  await vi.advanceTimersByTimeAsync(10);
  coordinator.observe('a', 'unknown', false);
  expect(activity()).toMatchObject({ hint: 'active', at: lost?.at });
  expect(heads).toHaveLength(2);
  await coordinator.head(true).catch(() => {});
  await vi.advanceTimersByTimeAsync(1000);
  expect(heads.at(-1)).toMatchObject({ revision: 3, items: [{ status: 'idle' }, {}] });
});

test('a window has at most 20 subscriptions, and none after a change of identity', async () => {
  const { coordinator, heads, watch } = setUp();
  for (let id = 0; id < 25; id++) watch(String(id));
  const windows = () => coordinator.diagnostic().windows;
  expect(windows()).toEqual([{ owner: 'window', consumers: 20 }]);
  coordinator.reset(false);
  expect(windows()).toEqual([{ owner: 'window', consumers: 20 }]);
  coordinator.reset(true);
  expect([coordinator.isWatched, vi.getTimerCount()]).toEqual([false, 0]);
  expect(
    heads.map(({ directoryGeneration: generation, revision }) => [generation, revision]),
  ).toEqual([
    [1, 0],
    [2, 0],
  ]);
});
