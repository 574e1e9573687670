import type { SidebarContent } from '#renderer/platform/tasks/sidebar-store.ts';

export interface TaskSummary {
  /** The tasks that wait for the user, sorted by id. */
  pendingChatIds: string[];
  unreadCount: number;
  /** Changes when the menu of recent tasks does. */
  recentKey: string;
}

const recentCount = 5;

/** Returns what the tray and the application's icon show of the task list. */
export function summarizeTasks({ tasks }: Pick<SidebarContent, 'tasks'>): TaskSummary {
  const all = [...tasks.values()];
  const recent = all
    .toSorted((a, b) => b.activityAt.getTime() - a.activityAt.getTime())
    .slice(0, recentCount);
  return {
    pendingChatIds: all.flatMap(({ id, state }) => (state === 'waiting' ? [id] : [])).sort(),
    unreadCount: all.filter(({ isUnread }) => isUnread).length,
    recentKey: JSON.stringify(recent.map(({ id, name, activityAt }) => [id, name, activityAt])),
  };
}
