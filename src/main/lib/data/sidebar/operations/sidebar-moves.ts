import {
  fromSidebarAutomationGroupTaskId,
  fromSidebarCronGroupTaskId,
} from '#shared/sidebar/group-ids.ts';
import type { SidebarLayout } from '#shared/sidebar/sidebar-records.ts';
import type {
  EntryMove,
  ProjectMove,
  SidebarSortChange,
  TaskMove,
} from '#shared/sidebar/sidebar-requests.ts';
import { moveEntryInTransaction } from './entry-moves.ts';
import {
  moveAutomationGroupInTransaction,
  moveCronGroup,
  reorderCronGroup,
} from './group-moves.ts';
import { withSidebarTaskLayoutTransaction } from '../pinned-changes.ts';
import { moveProjectToSectionInTransaction } from './project-moves.ts';
import {
  assertSidebarTaskLayoutRevisionInTransaction,
  readSidebarLayout,
  setSidebarTaskSortPreferences,
} from '../sidebar-layout.ts';
import { moveTaskInTransaction, projectIdOf } from './task-moves.ts';

// The changes that pages make. Each takes the revision that the page saw and returns the page's new layout.

export function setSidebarSort(change: SidebarSortChange): SidebarLayout {
  return changeSidebar(() => setSidebarTaskSortPreferences(change));
}

/** Moves a task, or the whole group that `taskId` names. To unpin either, move it to its own section. */
export function moveTask(move: TaskMove): SidebarLayout {
  return changeSidebar(() => {
    const automation = fromSidebarAutomationGroupTaskId(move.taskId);
    if (automation) return moveAutomationGroupInTransaction(automation, move);
    const cron = fromSidebarCronGroupTaskId(move.taskId);
    if (!cron) return moveTaskInTransaction(move);

    const { container, position, expectedRevision, chatIds } = move;
    const group = { cronTaskId: cron.cronTaskId, sourceProjectId: cron.localProjectId };
    const targetProjectId = projectIdOf(container);
    if (container.type === 'pinned' || targetProjectId === cron.localProjectId) {
      return reorderCronGroup({
        ...move,
        group: { ...group, chatIds },
        requireExactMembership: true,
      });
    }
    const taskOrder = { expectedRevision, target: position };
    return moveCronGroup({ ...group, targetProjectId, taskOrder });
  });
}

export function moveProject(move: ProjectMove): SidebarLayout {
  return changeSidebar(() => {
    assertSidebarTaskLayoutRevisionInTransaction(move.expectedRevision);
    return moveProjectToSectionInTransaction(move);
  });
}

export function moveEntry(move: EntryMove): SidebarLayout {
  return changeSidebar(() => moveEntryInTransaction(move));
}

function changeSidebar(change: () => unknown): SidebarLayout {
  return withSidebarTaskLayoutTransaction(() => {
    change();
    return readSidebarLayout();
  });
}
