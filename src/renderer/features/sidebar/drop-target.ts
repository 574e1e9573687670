import {
  toSidebarPinnedProjectEntryId,
  toSidebarPinnedTaskEntryId,
} from '#shared/sidebar/pinned-entries.ts';
import type { SidebarLayout } from '#shared/sidebar/sidebar-records.ts';
import type { Drop } from '#renderer/platform/tasks/use-sidebar-actions.ts';
import type { ProjectMove, TaskMove } from '#shared/sidebar/sidebar-requests.ts';
import type { DropPosition } from '#shared/sidebar/task-order.ts';
import type { ProjectRow, SidebarRow, TaskRow } from './sidebar-rows.ts';

export type MovableRow = TaskRow | ProjectRow;

export interface DropTarget extends Drop {
  /** The key of the row that shows the drop indicator. */
  key: string;
  mark: 'before' | 'after' | 'into';
}

/** Returns the effect of dropping a row on the upper or lower half of another, or undefined if there is none. */
export function findDropTarget(
  dragged: MovableRow,
  over: SidebarRow,
  half: 'before' | 'after',
  { sort }: Pick<SidebarLayout, 'sort'>,
): DropTarget | undefined {
  if (over.key === dragged.key) return undefined;
  return dragged.type === 'task'
    ? findTaskTarget(dragged, over, half, sort.recent === 'manual')
    : findProjectTarget(dragged, over, half);
}

function findTaskTarget(
  dragged: TaskRow,
  over: SidebarRow,
  half: 'before' | 'after',
  isRecentManual: boolean,
): DropTarget | undefined {
  const taskId = dragged.task.id;
  const into = (
    key: string,
    container: TaskMove['container'],
    position?: DropPosition,
  ): DropTarget => ({
    move: { type: 'task', taskId, container, position },
    key,
    mark: 'into',
  });
  const beside = (
    container: TaskMove['container'],
    anchorId: string,
    orderedSection: keyof SidebarLayout['sort'],
  ): DropTarget => ({
    move: { type: 'task', taskId, container, position: { edge: half, anchorId } },
    orderedSection,
    key: over.key,
    mark: half,
  });

  if (over.type === 'project') {
    const isThere = dragged.isNested && dragged.task.localProjectId === over.project.id;
    if (isThere) return undefined;
    return into(over.key, { type: 'project', projectId: over.project.id });
  }
  if (over.type === 'section' && over.section === 'pinned' && !dragged.isPinned) {
    return into(over.key, { type: 'pinned' });
  }
  if (over.type === 'task' && over.isPinned) {
    return beside({ type: 'pinned' }, toSidebarPinnedTaskEntryId(orderIdOf(over)), 'pinned');
  }
  if (over.type === 'task' && over.isNested) {
    const projectId = over.task.localProjectId!;
    return beside({ type: 'project', projectId }, orderIdOf(over), 'projects');
  }
  const isOverRecent =
    over.type === 'task' ||
    over.type === 'day' ||
    (over.type === 'section' && over.section === 'recent');
  if (!isOverRecent) return undefined;
  if (over.type === 'task' && isRecentManual)
    return beside({ type: 'recent' }, orderIdOf(over), 'recent');
  // Recent tasks are sorted by time, so a task can be moved into that section but not within it.
  const isThere = !dragged.isPinned && !dragged.isNested;
  return isThere ? undefined : into('section:recent', { type: 'recent' });
}

function findProjectTarget(
  dragged: ProjectRow,
  over: SidebarRow,
  half: 'before' | 'after',
): DropTarget | undefined {
  const projectId = dragged.project.id;
  const beside = (section: ProjectMove['section'], anchorId: string): DropTarget => ({
    move: { type: 'project', projectId, section, position: { edge: half, anchorId } },
    orderedSection: section,
    key: over.key,
    mark: half,
  });
  if (over.type === 'project') {
    const { id } = over.project;
    if (over.isPinned) return beside('pinned', toSidebarPinnedProjectEntryId(id));
    return beside('projects', id);
  }
  if (over.type === 'task' && over.isPinned) {
    return beside('pinned', toSidebarPinnedTaskEntryId(orderIdOf(over)));
  }
  if (over.type !== 'section' || !(over.section === 'pinned' || over.section === 'projects')) {
    return undefined;
  }
  if (dragged.isPinned === (over.section === 'pinned')) return undefined;
  return {
    move: { type: 'project', projectId, section: over.section },
    key: over.key,
    mark: 'into',
  };
}

/** Returns the move of a row one position up or down, or undefined at the end of its list. */
export function findStep(
  rows: readonly SidebarRow[],
  moved: MovableRow,
  direction: -1 | 1,
  layout: Pick<SidebarLayout, 'sort'>,
): DropTarget | undefined {
  const siblings = rows.filter((row) => isSibling(row, moved));
  const next = siblings[siblings.findIndex(({ key }) => key === moved.key) + direction];
  if (!next) return undefined;
  const target = findDropTarget(moved, next, direction === -1 ? 'before' : 'after', layout);
  return target?.orderedSection && target;
}

/** A task in a group has no position of its own. */
function orderIdOf({ task }: TaskRow): string {
  return task.group?.id ?? task.id;
}

function isSibling(row: SidebarRow, moved: MovableRow): boolean {
  // A group moves as a whole, so its other members are not in the way.
  const isInSameGroup =
    row.type === 'task' && moved.type === 'task' && orderIdOf(row) === orderIdOf(moved);
  if (isInSameGroup) return row.key === moved.key;
  if (moved.isPinned) return (row.type === 'task' || row.type === 'project') && row.isPinned;
  if (row.type === 'task' && moved.type === 'task') {
    const isSameProject = row.task.localProjectId === moved.task.localProjectId;
    return row.isNested === moved.isNested && !row.isPinned && (!row.isNested || isSameProject);
  }
  return row.type === 'project' && moved.type === 'project' && !row.isPinned;
}
