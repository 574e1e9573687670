import type { SessionStatus } from '#shared/cloud-sessions/protocol.ts';
import type { CloudTaskItem } from '#shared/cloud-tasks/task-list.ts';
import type { SidebarTask } from '#shared/sidebar/sidebar-records.ts';

/** A task that runs in the background or on another computer, in the form of the other tasks in lists. */
export interface BackgroundTask extends SidebarTask {
  item: CloudTaskItem;
}

const states: Partial<Record<SessionStatus, SidebarTask['state']>> = {
  starting: 'working',
  running: 'working',
  action_required: 'waiting',
  error: 'failed',
};

const tasksOfItems = new WeakMap<CloudTaskItem, BackgroundTask>();

/** Returns the same object for the same item, so that only changed rows are drawn again. */
export function toBackgroundTask(item: CloudTaskItem): BackgroundTask {
  const known = tasksOfItems.get(item);
  if (known) return known;
  const { ref, title, status, createdAt, updatedAt = createdAt, schedulerTaskId, isPinned } = item;
  const task: BackgroundTask = {
    // The manual orders name a task of another computer in the same way as those of this one.
    id: item.computer ? ref.id : backgroundTaskKey(ref.id),
    name: title || null,
    localProjectId: item.projectId ?? null,
    createdAt: new Date(createdAt),
    activityAt: new Date(updatedAt),
    state: states[status] ?? 'idle',
    isUnread: item.unreadCount > 0,
    // A pinned run stands on its own.
    ...(schedulerTaskId &&
      !isPinned && { group: { id: `background-schedule:${schedulerTaskId}`, name: title } }),
    item,
  };
  tasksOfItems.set(item, task);
  return task;
}

/** Returns the id of a task in the background. It differs from the ids of all other tasks. */
export function backgroundTaskKey(taskId: string): string {
  return `background:${taskId}`;
}

export function isBackgroundTask(task: SidebarTask): task is BackgroundTask {
  return 'item' in task;
}
