import { expect, it } from 'vitest';
import type { SidebarTask } from '#shared/sidebar/sidebar-records.ts';
import { summarizeTasks } from './task-summary.ts';

it('counts unread tasks, lists waiting ones, and notices only changes to the recent ones', () => {
  const task = (id: string, day: number, change: Partial<SidebarTask> = {}): SidebarTask => ({
    id,
    name: id,
    localProjectId: null,
    createdAt: new Date(0),
    activityAt: new Date(2026, 0, day),
    state: 'idle',
    isUnread: false,
    ...change,
  });
  const summarize = (...tasks: SidebarTask[]) =>
    summarizeTasks({ tasks: new Map(tasks.map((each) => [each.id, each])) });
  const recent = ['b', 'c', 'd', 'e', 'f'].map((id, index) => task(id, 10 + index));
  const before = summarize(task('a', 1), ...recent);
  const after = summarize(
    task('a', 2, { state: 'waiting', isUnread: true }),
    ...recent.map((each) => ({ ...each, state: 'waiting' as const })),
  );
  expect(after).toEqual({
    pendingChatIds: ['a', 'b', 'c', 'd', 'e', 'f'],
    unreadCount: 1,
    recentKey: before.recentKey,
  });
  expect(summarize(task('a', 20), ...recent).recentKey).not.toBe(before.recentKey);
});
