import {
  toSidebarPinnedProjectEntryId,
  toSidebarPinnedTaskEntryId,
} from '#shared/sidebar/pinned-entries.ts';
import type { SidebarLayout } from '#shared/sidebar/sidebar-records.ts';
import type { Drop } from '#renderer/platform/tasks/use-sidebar-actions.ts';
import type { EntryMove, ProjectMove, TaskMove } from '#shared/sidebar/sidebar-requests.ts';
import type { DropPosition } from '#shared/sidebar/task-order.ts';
import type {
  BackgroundRow,
  ProjectRow,
  RemoteProjectRow,
  SidebarRow,
  TaskRow,
} from './sidebar-rows.ts';

type RemoteRow = BackgroundRow | RemoteProjectRow;
export type MovableRow = TaskRow | ProjectRow | RemoteRow;

interface Arrangement {
  rows: readonly SidebarRow[];
  layout: Pick<SidebarLayout, 'sort'>;
}

export interface DropTarget extends Drop {
  /** The key of the row that shows the drop indicator. */
  key: string;
  mark: 'before' | 'after' | 'into';
}

export function isMovable(row: SidebarRow): row is MovableRow {
  return row.type === 'task' || row.type === 'project' || isRemote(row);
}

/** Returns the effect of dropping a row on the upper or lower half of another, or undefined if there is none. */
export function findDropTarget(
  dragged: MovableRow,
  over: SidebarRow,
  half: 'before' | 'after',
  { rows, layout: { sort } }: Arrangement,
): DropTarget | undefined {
  if (over.key === dragged.key) return undefined;
  const place = placeOf(dragged);
  const target = isMovable(over) && placeOf(over);
  if (place && target && isSameList(place, target)) {
    const members = rows.filter((row) => isSameList(placeOf(row), target));
    if (members.some(isRemote)) {
      const { list } = target;
      const isSortable = list.type !== 'recent' || sort.recent === 'manual';
      if (!isSortable || place.id === target.id) return undefined;
      const shownIds = [...new Set(members.map((row) => placeOf(row)!.id))];
      const position = { edge: half, anchorId: target.id };
      return {
        move: { type: 'entry', list, entryId: place.id, shownIds, position },
        orderedSection: list.type === 'project' ? 'projects' : list.type,
        key: over.key,
        mark: half,
      };
    }
  }
  // What is elsewhere is moved to another list through its menu.
  if (isRemote(dragged)) return undefined;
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
  const half = direction === -1 ? 'before' : 'after';
  const target = findDropTarget(moved, next, half, { rows, layout });
  return target?.orderedSection && target;
}

/** A task in a group has no position of its own. */
function orderIdOf({ task }: TaskRow | BackgroundRow): string {
  return task.group?.id ?? task.id;
}

function isSibling(row: SidebarRow, moved: MovableRow): boolean {
  const place = placeOf(moved);
  if (!isMovable(row) || !isSameList(placeOf(row), place)) return false;
  // A group moves as a whole, so its other members are not in the way.
  return placeOf(row)!.id !== place!.id || row.key === moved.key;
}

/** A list that can be sorted by hand, and the id of an entry in its order. */
type Place = Pick<EntryMove, 'list'> & { id: string };

function placeOf(row: SidebarRow): Place | undefined {
  if (row.type === 'project' || row.type === 'remote-project') {
    const { id } = row.project;
    const isPinned = row.type === 'project' ? row.isPinned : row.project.isPinned;
    if (!isPinned) return { list: { type: 'projects' }, id };
    return { list: { type: 'pinned' }, id: toSidebarPinnedProjectEntryId(id) };
  }
  const isTask = row.type === 'task' || row.type === 'background';
  if (!isTask && row.type !== 'group' && row.type !== 'conversation') return undefined;
  const id = isTask ? orderIdOf(row) : row.key;
  if (row.isPinned) return { list: { type: 'pinned' }, id: toSidebarPinnedTaskEntryId(id) };
  if (row.type === 'conversation') return undefined;
  const projectId = row.isNested ? row.task.localProjectId : null;
  return { list: projectId === null ? { type: 'recent' } : { type: 'project', projectId }, id };
}

function isSameList(a: Place | undefined, b: Place | undefined): boolean {
  const nameOf = ({ list }: Place): string => (list.type === 'project' ? list.projectId : '');
  return !!a && !!b && a.list.type === b.list.type && nameOf(a) === nameOf(b);
}

/** Returns whether the entry is in the background or on another computer. */
function isRemote(row: SidebarRow): row is RemoteRow {
  return row.type === 'background' || row.type === 'remote-project';
}
