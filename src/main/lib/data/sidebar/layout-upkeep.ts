import {
  fromSidebarAutomationGroupTaskId,
  fromSidebarCronGroupTaskId,
  toOrderIdInProject,
} from '#shared/sidebar/group-ids.ts';
import {
  fromSidebarPinnedTaskEntryId,
  toSidebarPinnedProjectEntryId,
  toSidebarPinnedTaskEntryId,
} from '#shared/sidebar/pinned-entries.ts';
import type { SidebarTaskLayout } from './layout-documents.ts';
import {
  getMembershipOrder,
  getMembershipSortMode,
  getPins,
  prependSidebarTaskOrderId,
  removeSidebarTaskOrderId,
  withMembershipOrder,
  withoutTask,
  withPins,
} from './layout-orders.ts';
import { readLayout, writeLayoutIfChanged } from './sidebar-layout.ts';
import { isSidebarSettingWritable } from './sidebar-settings.ts';
import { readActiveTasks } from './sidebar-tasks.ts';
import { getPermanentlyRemovedTaskOrderId } from './task-groups.ts';

// These functions keep the layout in step with tasks and projects, inside the transaction that changes them.

/** Puts a new task first in a manually sorted section. A group that already has a position keeps it. */
export function placeCreatedTaskInSidebarInTransaction(task: {
  taskId: string;
  localProjectId: string | null;
}): SidebarTaskLayout {
  const { taskId, localProjectId } = task;
  return adjustLayout((layout) => {
    if (getMembershipSortMode(layout, localProjectId) !== 'manual') return layout;
    const order = getMembershipOrder(layout, localProjectId);
    const orderId = readActiveTasks([taskId])[0]?.group?.id ?? taskId;
    if (order.includes(orderId)) return layout;
    return { ...layout, orders: withMembershipOrder(layout, localProjectId, [orderId, ...order]) };
  });
}

/** Removes a task from the layout, or its group if it is the last member. Call it before deleting the chat. */
export function removeSidebarTaskPermanentlyInTransaction(taskId: string): SidebarTaskLayout {
  const orderId = getPermanentlyRemovedTaskOrderId(taskId);
  return adjustLayout((layout) => (orderId === null ? layout : withoutTask(layout, orderId)));
}

/** Updates the order of the Pinned section for a project's pin, which itself is stored in the project order. */
export function syncSidebarProjectPinInTransaction(pin: {
  projectId: string;
  pinned: boolean;
}): SidebarTaskLayout {
  const entryId = toSidebarPinnedProjectEntryId(pin.projectId);
  return adjustLayout((layout) => {
    const { entryOrder } = getPins(layout);
    const isPlaced = entryOrder.includes(entryId);
    if (!pin.pinned) {
      if (!isPlaced) return layout;
      return withPins(layout, { entryOrder: removeSidebarTaskOrderId(entryOrder, entryId) });
    }
    if (isPlaced || layout.preferences.pinned !== 'manual') return withPins(layout, {});
    return withPins(layout, { entryOrder: prependSidebarTaskOrderId(entryOrder, entryId) });
  });
}

/** Removes a deleted project's pinned entry and the order of its tasks. Those that are pinned stay pinned. */
export function removeProjectFromLayout(projectId: string): void {
  syncSidebarProjectPinInTransaction({ projectId, pinned: false });
  adjustLayout((layout) => {
    const { [projectId]: _removed, ...projects } = layout.orders.projects;
    return withoutProjectInPins({ ...layout, orders: { ...layout.orders, projects } }, projectId);
  });
}

/** The id of a group names its project, so it changes when the project is deleted. */
function withoutProjectInPins(layout: SidebarTaskLayout, projectId: string): SidebarTaskLayout {
  const { pinnedTaskIds, order, entryOrder } = getPins(layout);
  const isInProject = (id: string): boolean =>
    (fromSidebarCronGroupTaskId(id) ?? fromSidebarAutomationGroupTaskId(id))?.localProjectId ===
    projectId;
  if (!pinnedTaskIds.some(isInProject)) return layout;
  const rename = (id: string): string => (isInProject(id) ? toOrderIdInProject(id, null) : id);
  const renameEntry = (entryId: string): string => {
    const id = fromSidebarPinnedTaskEntryId(entryId);
    return id === undefined ? entryId : toSidebarPinnedTaskEntryId(rename(id));
  };
  return withPins(layout, {
    pinnedTaskIds: pinnedTaskIds.map(rename),
    order: order.map(rename),
    entryOrder: entryOrder.map(renameEntry),
  });
}

/** Skips a layout that a newer version wrote, so that tasks and projects can still be created and deleted. */
function adjustLayout(change: (layout: SidebarTaskLayout) => SidebarTaskLayout): SidebarTaskLayout {
  const layout = readLayout();
  if (!isSidebarSettingWritable('sidebarTaskLayout')) return layout;
  return writeLayoutIfChanged(change(layout), layout);
}
