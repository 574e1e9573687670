import { toOrderIdInProject } from '#shared/sidebar/group-ids.ts';
import {
  toSidebarPinnedProjectEntryId,
  toSidebarPinnedTaskEntryId,
} from '#shared/sidebar/pinned-entries.ts';
import type { TaskMove } from '#shared/sidebar/sidebar-requests.ts';
import { toTaskRows } from '#shared/sidebar/task-rows.ts';
import {
  type DropPosition,
  moveSidebarTaskOrder,
  type SectionItem,
} from '#shared/sidebar/task-order.ts';
import { getCurrentSessionNamespace } from '../../chats/core/session-namespace.ts';
import { listPinnedLocalProjectIdsInTransaction } from '../../projects/project-order.ts';
import { listVisibleLocalProjectRecords } from '../../projects/project-records.ts';
import type { SidebarTaskLayout } from '../layout-documents.ts';
import {
  getAllPinnedTaskIds,
  getMembershipOrder,
  getMembershipSortMode,
  getPinnedEntryOrder,
  getPins,
  withMembershipOrder,
  withoutPinnedTask,
  withoutTask,
  withPinnedEntryOrder,
  withPins,
} from '../layout-orders.ts';
import {
  assertSidebarTaskLayoutRevisionInTransaction,
  writeLayout,
  writeLayoutIfChanged,
} from '../sidebar-layout.ts';
import { SidebarTaskLayoutError } from '../sidebar-settings.ts';
import { readActiveTasks, readAgentTasks, readTopOfSection } from '../sidebar-tasks.ts';
import { listChatIdsOfRow } from '../task-groups.ts';

interface RowMove {
  /** The id of a task or of a group. */
  taskId: string;
  position?: DropPosition;
  expectedRevision: number;
}

interface Drop {
  id: string;
  position?: DropPosition;
  /** True if the row comes from another section. Without a position it goes first, or back to its old place. */
  isNew: boolean;
}

/** Pins a row, or reorders it among the pinned ones. */
export function moveSidebarTaskToPinnedInTransaction(move: RowMove): SidebarTaskLayout {
  const previous = assertSidebarTaskLayoutRevisionInTransaction(move.expectedRevision);
  const orderId = resolvePinnedTaskMembership(move.taskId);
  const pinned = getAllPinnedTaskIds(previous);
  const isNew = !pinned.has(orderId);
  const layout = withPins(previous, { pinnedTaskIds: [...pinned.add(orderId)] });
  const drop = { id: toSidebarPinnedTaskEntryId(orderId), position: move.position, isNew };
  return writeLayoutIfChanged(placePinnedEntry(layout, drop), previous);
}

/** Pins a conversation of an application, or unpins it, which puts it back below its application. */
export function pinAgentTaskInTransaction({
  taskId,
  container,
  position,
  expectedRevision,
}: RowMove & Pick<TaskMove, 'container'>): SidebarTaskLayout {
  const previous = assertSidebarTaskLayoutRevisionInTransaction(expectedRevision);
  if (container.type !== 'pinned') {
    return writeLayoutIfChanged(withoutPinnedTask(previous, taskId), previous);
  }
  const pinned = getAllPinnedTaskIds(previous);
  const drop = { id: toSidebarPinnedTaskEntryId(taskId), position, isNew: !pinned.has(taskId) };
  const layout = withPins(previous, { pinnedTaskIds: [...pinned.add(taskId)] });
  return writeLayoutIfChanged(placePinnedEntry(layout, drop), previous);
}

/** Unpins a row and places it in its target section. Call it before the tasks' memberships change. */
export function moveSidebarTaskMembershipOrderInTransaction(
  move: RowMove & {
    sourceProjectId: string | null;
    targetProjectId: string | null;
    /** The tasks that move. If a group has others, its row also stays in the source section. */
    chatIds: readonly string[];
  },
): SidebarTaskLayout {
  const { sourceProjectId, targetProjectId, position } = move;
  const previous = assertSidebarTaskLayoutRevisionInTransaction(move.expectedRevision);
  const orderId = resolvePinnedTaskMembership(move.taskId);
  if (sourceProjectId === targetProjectId) {
    const drop = { id: orderId, position, isNew: getAllPinnedTaskIds(previous).has(orderId) };
    const layout = placeTask(withoutPinnedTask(previous, orderId), targetProjectId, drop);
    return writeLayoutIfChanged(layout, previous);
  }
  const moving = new Set(move.chatIds);
  const leavesSource = listChatIdsOfRow(orderId).every((chatId) => moving.has(chatId));
  const layout = leavesSource ? withoutTask(previous, orderId) : previous;
  const drop = { id: toOrderIdInProject(orderId, targetProjectId), position, isNew: true };
  // The revision rises even if no order changed, so that a move based on the old membership is refused.
  return writeLayout(placeTask(layout, targetProjectId, drop), previous);
}

/** Places the entry of a pinned task or project, if the Pinned section is sorted manually. */
export function placePinnedEntry(layout: SidebarTaskLayout, drop: Drop): SidebarTaskLayout {
  if (layout.preferences.pinned !== 'manual') return layout;
  const readEntries = (): SectionItem[] => {
    const pinnedProjectIds = listPinnedLocalProjectIdsInTransaction();
    const projects = listVisibleLocalProjectRecords(getCurrentSessionNamespace())
      .filter(({ id }) => pinnedProjectIds.includes(id))
      .map((project) => ({ ...project, id: toSidebarPinnedProjectEntryId(project.id) }));
    const { pinnedTaskIds } = getPins(layout);
    const tasks = [...toTaskRows(readActiveTasks(pinnedTaskIds)), ...readAgentTasks(pinnedTaskIds)];
    return [
      ...tasks.map((row) => ({ ...row, id: toSidebarPinnedTaskEntryId(row.id) })),
      ...projects,
    ];
  };
  return withPinnedEntryOrder(layout, placeInOrder(getPinnedEntryOrder(layout), drop, readEntries));
}

/** Returns the order id under which a task is listed: that of its group, if it has one. */
function resolvePinnedTaskMembership(taskId: string): string {
  const [task] = readActiveTasks([taskId]);
  if (!task) throw new SidebarTaskLayoutError('SIDEBAR_TASK_NOT_LISTED');
  return task.group?.id ?? task.id;
}

function placeTask(
  layout: SidebarTaskLayout,
  localProjectId: string | null,
  drop: Drop,
): SidebarTaskLayout {
  if (getMembershipSortMode(layout, localProjectId) !== 'manual') return layout;
  const pinned = getAllPinnedTaskIds(layout);
  const order = placeInOrder(getMembershipOrder(layout, localProjectId), drop, (placed) => {
    const tasks = readTopOfSection(localProjectId, placed, oldestAffectedActivity(drop));
    return toTaskRows(tasks).filter(({ id }) => !pinned.has(id));
  });
  return { ...layout, orders: withMembershipOrder(layout, localProjectId, order) };
}

/** Tasks last used before this time are below both the old and the new position, so they need not be read. */
function oldestAffectedActivity({ id, position, isNew }: Drop): number {
  if (position?.edge === 'end') return 0;
  const bounds = isNew ? [] : [id];
  if (position && 'anchorId' in position) bounds.push(position.anchorId);
  const rows = toTaskRows(readActiveTasks(bounds));
  return Math.min(...rows.map(({ activityAt }) => activityAt.getTime()));
}

function placeInOrder(
  order: string[],
  { id, position, isNew }: Drop,
  readItems: (placed: readonly string[]) => SectionItem[],
): string[] {
  const persistedOrder = isNew && !order.includes(id) ? [id, ...order] : order;
  if (!position) return persistedOrder;
  const items = readItems(persistedOrder);
  // An arriving row is not in the section yet. It has a stored position, so its times do not matter.
  if (isNew && !items.some((item) => item.id === id)) {
    items.push({ id, name: null, createdAt: new Date(0), activityAt: new Date(0) });
  }
  const move = { items, mode: 'manual', persistedOrder, taskId: id, target: position } as const;
  return moveSidebarTaskOrder(move).persistedOrder;
}
