import type { TaskMove } from '#shared/sidebar/sidebar-requests.ts';
import { LocalProjectError } from '../../projects/local-project-error.ts';
import { inspectMovableTaskProjectMembership } from '../../projects/membership-queries.ts';
import {
  requireLocalProject,
  updateLocalProjectEntryTime,
} from '../../projects/project-records.ts';
import { updateChatProjectMembership } from '../../projects/task-memberships.ts';
import type { SidebarTaskLayout } from '../layout-documents.ts';
import {
  moveSidebarTaskMembershipOrderInTransaction,
  moveSidebarTaskToPinnedInTransaction,
  pinAgentTaskInTransaction,
} from './layout-moves.ts';
import { withSidebarTaskLayoutTransaction } from '../pinned-changes.ts';
import { readLayout } from '../sidebar-layout.ts';
import { readAgentTasks } from '../sidebar-tasks.ts';

type Container = TaskMove['container'];

/** Moves one ordinary task. Pinning keeps it in its project, and any other container unpins it. */
export function moveTaskInTransaction(
  request: TaskMove,
): Pick<TaskMove, 'taskId' | 'container'> & { layout: SidebarTaskLayout } {
  const { taskId, container } = request;
  // The conversations of applications are listed by application, or pinned.
  if (container.type !== 'project' && readAgentTasks([taskId]).length > 0) {
    return { taskId, container, layout: pinAgentTaskInTransaction(request) };
  }
  const sourceProjectId = inspectMovableTask(taskId);
  const layout = moveRowInLayout(request, sourceProjectId, [taskId]);
  if (container.type !== 'pinned') {
    const targetProjectId = projectIdOf(container);
    moveOrdinaryTaskMembershipInTransaction({ taskId, sourceProjectId, targetProjectId });
  }
  return { taskId, container, layout };
}

/** Moves a task for a caller that has no layout, such as remote control. Null moves it out of all projects. */
export function moveTaskToLocalProject(move: {
  chatId: string;
  targetProjectId: string | null;
  /** The project in which the caller saw the task. Throws `PROJECT_CHANGED` if it is elsewhere. */
  expectedProjectId?: string | null;
}): void {
  const { chatId: taskId, targetProjectId, expectedProjectId } = move;
  withSidebarTaskLayoutTransaction(() => {
    const sourceProjectId = inspectMovableTask(taskId);
    if (expectedProjectId !== undefined && expectedProjectId !== sourceProjectId) {
      throw new LocalProjectError('PROJECT_CHANGED');
    }
    if (targetProjectId === sourceProjectId) return;
    const container = containerOf(targetProjectId);
    moveTaskInTransaction({ taskId, container, expectedRevision: readLayout().revision });
  });
}

/** Performs the layout half of the move of a task or a group. */
export function moveRowInLayout(
  request: TaskMove,
  sourceProjectId: string | null,
  chatIds: readonly string[],
): SidebarTaskLayout {
  if (request.container.type === 'pinned') return moveSidebarTaskToPinnedInTransaction(request);
  const targetProjectId = projectIdOf(request.container);
  assertVisibleTargetProject(targetProjectId);
  const membership = { sourceProjectId, targetProjectId, chatIds };
  return moveSidebarTaskMembershipOrderInTransaction({ ...request, ...membership });
}

/** Performs the membership half of a move. Entering a project counts as an update, and leaving one does not. */
export function enterProject(
  targetProjectId: string | null,
  assignTasks: (updatedAt: Date | undefined) => void,
): void {
  if (targetProjectId === null) {
    assignTasks(undefined);
    return;
  }
  const updatedAt = new Date();
  assignTasks(updatedAt);
  updateLocalProjectEntryTime({ id: targetProjectId, updatedAt });
}

export function projectIdOf(container: Container): string | null {
  return container.type === 'project' ? container.projectId : null;
}

export function containerOf(projectId: string | null): Container {
  return projectId ? { type: 'project', projectId } : { type: 'recent' };
}

function moveOrdinaryTaskMembershipInTransaction(move: {
  taskId: string;
  sourceProjectId: string | null;
  targetProjectId: string | null;
}): void {
  const { taskId: chatId, sourceProjectId, targetProjectId: localProjectId } = move;
  if (sourceProjectId === localProjectId) return;
  enterProject(localProjectId, (updatedAt) =>
    updateChatProjectMembership({ chatId, localProjectId, updatedAt }),
  );
  assertVisibleTargetProject(localProjectId);
}

/** Returns the task's project. Throws `CHAT_NOT_FOUND` or `CHAT_NOT_MOVABLE`. */
function inspectMovableTask(taskId: string): string | null {
  const task = inspectMovableTaskProjectMembership(taskId);
  if (task.status === 'movable') return task.localProjectId;
  throw new LocalProjectError(task.status === 'not-found' ? 'CHAT_NOT_FOUND' : 'CHAT_NOT_MOVABLE');
}

function assertVisibleTargetProject(projectId: string | null): void {
  if (projectId !== null) requireLocalProject(projectId);
}
