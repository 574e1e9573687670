import {
  toSidebarPinnedProjectEntryId,
  toSidebarPinnedTaskEntryId,
} from '#shared/sidebar/pinned-entries.ts';
import type { SidebarLayout } from '#shared/sidebar/sidebar-records.ts';
import type { ProjectMove, SidebarSortChange, TaskMove } from '#shared/sidebar/sidebar-requests.ts';
import { toTaskRows } from '#shared/sidebar/task-rows.ts';
import {
  type DropPosition,
  moveSidebarTaskOrder,
  type SectionItem,
} from '#shared/sidebar/task-order.ts';
import { identityTransaction } from '../ownership.ts';
import { LocalProjectError } from '../projects/local-project-error.ts';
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
import { changeSidebarLayout, readSidebarLayout } from './sidebar-layout.ts';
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

/**
 * Moves a task, or a group of them. A pinned one stays in its project; to unpin it, move it there, or to the
 * recent ones if it has none.
 */
export function moveTask({
  taskId,
  container,
  position,
  expectedRevision,
}: TaskMove): SidebarLayout {
  return changeSidebarLayout(expectedRevision, (layout) => {
    const row = inspectMovableTaskProjectMembership(taskId);
    const { id, localProjectId: source } = row;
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
    updateChatProjectMembership(row.chatIds, target);
    if (target !== null) updateLocalProjectEntryTime(target);
    const left = { ...withoutPlace(unpinned, id), revision: layout.revision + 1 };
    return placeTask(left, target, { id: row.idIn(target), position, isNew: true });
  });
}

/** For somebody who has no layout before them. Null moves the task out of all projects. */
export function moveTaskToLocalProject(move: {
  chatId: string;
  targetProjectId: string | null;
  /** Where they have seen the task. Fails with "PROJECT_CHANGED" when it is elsewhere. */
  expectedProjectId?: string | null;
}): void {
  const { chatId: taskId, targetProjectId: projectId, expectedProjectId } = move;
  identityTransaction(() => {
    const { localProjectId } = inspectMovableTaskProjectMembership(taskId);
    if (expectedProjectId !== undefined && expectedProjectId !== localProjectId) {
      throw new LocalProjectError('PROJECT_CHANGED');
    }
    const { revision: expectedRevision } = readSidebarLayout();
    const container =
      projectId === null
        ? ({ type: 'recent' } as const)
        : ({ type: 'project', projectId } as const);
    if (projectId !== localProjectId) moveTask({ taskId, container, expectedRevision });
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
    toTaskRows(readTopOfSection(localProjectId, placed, lowestActivity(drop))).filter(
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
  const rows = toTaskRows(readActiveTasks(marks));
  return Math.min(...rows.map(({ activityAt }) => activityAt.getTime()));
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
    ...toTaskRows(readActiveTasks(layout.pinnedTaskIds)).map((row) => ({
      ...row,
      id: toSidebarPinnedTaskEntryId(row.id),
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
