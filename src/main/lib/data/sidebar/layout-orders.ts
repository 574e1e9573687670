import {
  toSidebarPinnedProjectEntryId,
  toSidebarPinnedTaskEntryId,
} from '#shared/sidebar/pinned-entries.ts';
import type { SidebarLayout } from '#shared/sidebar/sidebar-records.ts';
import type { TaskSortMode } from '#shared/sidebar/task-order.ts';

// The tasks of a project are one section of the sidebar, those outside of any project another.

export function getMembershipSortMode(
  { sort }: SidebarLayout,
  localProjectId: string | null,
): TaskSortMode {
  return localProjectId === null ? sort.recent : sort.projects;
}

export function getMembershipOrder(
  { orders }: SidebarLayout,
  localProjectId: string | null,
): string[] {
  return localProjectId === null ? orders.recent : (orders.tasks[localProjectId] ?? []);
}

export function withMembershipOrder(
  layout: SidebarLayout,
  localProjectId: string | null,
  order: string[],
): SidebarLayout {
  const { orders } = layout;
  const changed =
    localProjectId === null
      ? { recent: order }
      : { tasks: { ...orders.tasks, [localProjectId]: order } };
  return { ...layout, orders: { ...orders, ...changed } };
}

/** Neither in a project nor outside. */
export function withoutPlace(layout: SidebarLayout, taskId: string): SidebarLayout {
  const { orders } = layout;
  const tasks = Object.entries(orders.tasks).map(([id, order]) => [id, without(order, taskId)]);
  const recent = without(orders.recent, taskId);
  return { ...layout, orders: { ...orders, recent, tasks: Object.fromEntries(tasks) } };
}

export function withoutPinnedTask(layout: SidebarLayout, taskId: string): SidebarLayout {
  const { orders, pinnedTaskIds } = layout;
  return {
    ...layout,
    pinnedTaskIds: without(pinnedTaskIds, taskId),
    orders: { ...orders, pinned: without(orders.pinned, toSidebarPinnedTaskEntryId(taskId)) },
  };
}

export function withoutPinnedProject(layout: SidebarLayout, projectId: string): SidebarLayout {
  const { orders, pinnedProjectIds } = layout;
  return {
    ...layout,
    pinnedProjectIds: without(pinnedProjectIds, projectId),
    orders: { ...orders, pinned: without(orders.pinned, toSidebarPinnedProjectEntryId(projectId)) },
  };
}

export function without(ids: readonly string[], removed: string): string[] {
  return ids.filter((id) => id !== removed);
}
