import {
  toSidebarPinnedProjectEntryId,
  toSidebarPinnedTaskEntryId,
} from '#shared/sidebar/pinned-entries.ts';
import type { SidebarLayout } from '#shared/sidebar/sidebar-records.ts';
import type { ProjectMove, SidebarSortChange, TaskMove } from '#shared/sidebar/sidebar-requests.ts';
import {
  type DropPosition,
  moveSidebarTaskOrder,
  type SectionItem,
} from '#shared/sidebar/task-order.ts';
import {
  listLocalProjects,
  requireLocalProject,
  updateLocalProjectEntryTime,
} from '../projects/local-projects.ts';
import {
  inspectMovableTaskProjectMembership,
  updateChatProjectMembership,
} from '../projects/task-memberships.ts';
import {
  getMembershipOrder,
  getMembershipSortMode,
  withMembershipOrder,
  withoutPinnedProject,
  withoutPinnedTask,
  withoutPlace,
} from './layout-orders.ts';
import { changeSidebarLayout } from './sidebar-layout.ts';
import { readActiveTasks, readTopOfSection } from './sidebar-tasks.ts';

interface Drop {
  id: string;
  position?: DropPosition;
  /** It comes from another section. Without a position it stands first, or where it stood before. */
  isNew: boolean;
}

export function setSidebarTaskSortPreferences(change: SidebarSortChange): SidebarLayout {
  const { preferences: sort, expectedRevision } = change;
  return changeSidebarLayout(expectedRevision, (layout) => ({ ...layout, sort }));
}

/** A pinned task stays in its project. To unpin it, move it there, or to the recent ones if it has none. */
export function moveTask(move: TaskMove): SidebarLayout {
  const { taskId: id, container, position, expectedRevision } = move;
  return changeSidebarLayout(expectedRevision, (layout) => {
    const source = inspectMovableTaskProjectMembership(id);
    const isPinned = layout.pinnedTaskIds.includes(id);
    if (container.type === 'pinned') {
      const pinnedTaskIds = isPinned ? layout.pinnedTaskIds : [...layout.pinnedTaskIds, id];
      const entry = { id: toSidebarPinnedTaskEntryId(id), position, isNew: !isPinned };
      return placePinned({ ...layout, pinnedTaskIds }, entry);
    }
    const target = container.type === 'project' ? container.projectId : null;
    if (target !== null) requireLocalProject(target);
    const unpinned = isPinned ? withoutPinnedTask(layout, id) : layout;
    if (target === source) {
      return placeTask(unpinned, target, { id, position, isNew: isPinned });
    }
    updateChatProjectMembership(id, target);
    if (target !== null) updateLocalProjectEntryTime(target);
    const left = { ...withoutPlace(unpinned, id), revision: layout.revision + 1 };
    return placeTask(left, target, { id, position, isNew: true });
  });
}

/** To the pinned ones, back to the others, or to another place among them. */
export function moveProject(move: ProjectMove): SidebarLayout {
  const { projectId: id, section, position, expectedRevision } = move;
  return changeSidebarLayout(expectedRevision, (layout) => {
    requireLocalProject(id);
    const isPinned = layout.pinnedProjectIds.includes(id);
    if (section === 'pinned') {
      const pinnedProjectIds = isPinned
        ? layout.pinnedProjectIds
        : [...layout.pinnedProjectIds, id];
      const entry = { id: toSidebarPinnedProjectEntryId(id), position, isNew: !isPinned };
      return placePinned({ ...layout, pinnedProjectIds }, entry);
    }
    const unpinned = isPinned ? withoutPinnedProject(layout, id) : layout;
    return placeProject(unpinned, { id, position, isNew: isPinned });
  });
}

function placeTask(
  layout: SidebarLayout,
  localProjectId: string | null,
  drop: Drop,
): SidebarLayout {
  if (getMembershipSortMode(layout, localProjectId) !== 'manual') return layout;
  const order = placeInOrder(getMembershipOrder(layout, localProjectId), drop, (placed) =>
    readTopOfSection(localProjectId, placed, lowestActivity(drop)).filter(
      ({ id }) => !layout.pinnedTaskIds.includes(id),
    ),
  );
  return withMembershipOrder(layout, localProjectId, order);
}

/** What was used before that stands below both places of the drop, so nobody has to know it. */
function lowestActivity({ id, position, isNew }: Drop): number {
  if (position?.edge === 'end') return 0;
  const marks = isNew ? [] : [id];
  if (position && 'anchorId' in position) marks.push(position.anchorId);
  return Math.min(...readActiveTasks(marks).map(({ activityAt }) => activityAt.getTime()));
}

function placeProject(layout: SidebarLayout, drop: Drop): SidebarLayout {
  if (layout.sort.projects !== 'manual') return layout;
  const projects = placeInOrder(layout.orders.projects, drop, () =>
    listLocalProjects().filter(({ id }) => !layout.pinnedProjectIds.includes(id)),
  );
  return { ...layout, orders: { ...layout.orders, projects } };
}

function placePinned(layout: SidebarLayout, drop: Drop): SidebarLayout {
  if (layout.sort.pinned !== 'manual') return layout;
  const pinned = placeInOrder(layout.orders.pinned, drop, () => [
    ...readActiveTasks(layout.pinnedTaskIds).map((task) => ({
      ...task,
      id: toSidebarPinnedTaskEntryId(task.id),
    })),
    ...listLocalProjects(layout.pinnedProjectIds).map((project) => ({
      ...project,
      id: toSidebarPinnedProjectEntryId(project.id),
    })),
  ]);
  return { ...layout, orders: { ...layout.orders, pinned } };
}

function placeInOrder(
  order: string[],
  { id, position, isNew }: Drop,
  readItems: (placed: readonly string[]) => SectionItem[],
): string[] {
  const persistedOrder = isNew && !order.includes(id) ? [id, ...order] : order;
  if (!position) return persistedOrder;
  const items = readItems(persistedOrder);
  const move = { items, mode: 'manual', persistedOrder, taskId: id, target: position } as const;
  return moveSidebarTaskOrder(move).persistedOrder;
}
