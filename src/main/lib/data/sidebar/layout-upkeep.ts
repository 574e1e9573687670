import {
  getMembershipOrder,
  getMembershipSortMode,
  withMembershipOrder,
  without,
  withoutPinnedProject,
  withoutPinnedTask,
  withoutPlace,
} from './layout-orders.ts';
import { adjustSidebarLayout } from './sidebar-layout.ts';
import { readActiveTasks } from './sidebar-tasks.ts';

// What becomes of the layout when tasks and projects come and go. Each is called within that transaction.

/** Where the order is made by hand, the new one stands above it. A group keeps its place. */
export function placeCreatedTaskInSidebar(taskId: string, localProjectId: string | null): void {
  adjustSidebarLayout((layout) => {
    if (getMembershipSortMode(layout, localProjectId) !== 'manual') return layout;
    const order = getMembershipOrder(layout, localProjectId);
    const rowId = readActiveTasks([taskId])[0]?.group?.id ?? taskId;
    if (order.includes(rowId)) return layout;
    return withMembershipOrder(layout, localProjectId, [rowId, ...order]);
  });
}

export function placeCreatedProjectInSidebar(projectId: string): void {
  adjustSidebarLayout((layout) => {
    if (layout.sort.projects !== 'manual') return layout;
    const { orders } = layout;
    return { ...layout, orders: { ...orders, projects: [projectId, ...orders.projects] } };
  });
}

export function removeSidebarTaskPermanently(taskId: string): void {
  adjustSidebarLayout((layout) => withoutPlace(withoutPinnedTask(layout, taskId), taskId));
}

export function removeProjectFromSidebar(projectId: string): void {
  adjustSidebarLayout((layout) => {
    const { orders, ...rest } = withoutPinnedProject(layout, projectId);
    const { [projectId]: _removed, ...tasks } = orders.tasks;
    return { ...rest, orders: { ...orders, projects: without(orders.projects, projectId), tasks } };
  });
}
