import {
  type AutomationGroup,
  toSidebarAutomationGroupTaskId,
  toSidebarCronGroupTaskId,
} from '#shared/sidebar/group-ids.ts';
import type { TaskMove } from '#shared/sidebar/sidebar-requests.ts';
import type { DropPosition } from '#shared/sidebar/task-order.ts';
import { LocalProjectError } from '../../projects/local-project-error.ts';
import {
  updateChatProjectMembership,
  updateCronGroupProjectMembership,
} from '../../projects/task-memberships.ts';
import type { SidebarTaskLayout } from '../layout-documents.ts';
import { withSidebarTaskLayoutTransaction } from '../pinned-changes.ts';
import { assertSidebarTaskLayoutRevisionInTransaction } from '../sidebar-layout.ts';
import { getActiveAutomationTaskGroup, listActiveCronGroupChatIds } from '../task-groups.ts';
import { containerOf, enterProject, moveRowInLayout, projectIdOf } from './task-moves.ts';

type Destination = Omit<TaskMove, 'taskId'>;

interface CronGroupRef {
  cronTaskId: string;
  sourceProjectId: string | null;
}

interface CronGroupMove extends Destination {
  /** `chatIds` are the runs that the caller saw in the group. */
  group: CronGroupRef & { chatIds?: readonly string[] };
  /** Also refuses the move if the group has gained runs that the caller has not seen. */
  requireExactMembership?: boolean;
}

interface MovedCronGroup {
  group: CronGroupRef & { chatIds: string[] };
  layout: SidebarTaskLayout;
}

/** Pins, unpins or reorders the runs of a scheduled task without changing their project. */
export function reorderCronGroup(request: CronGroupMove): MovedCronGroup {
  const { container, group } = request;
  if (container.type !== 'pinned' && projectIdOf(container) !== group.sourceProjectId) {
    throw membershipChanged();
  }
  return withSidebarTaskLayoutTransaction(() => moveCronGroupInTransaction(request));
}

/** Moves the runs of a scheduled task to another project, or out of all projects. */
export function moveCronGroup(
  request: CronGroupRef & {
    targetProjectId: string | null;
    taskOrder: { expectedRevision: number; target?: DropPosition };
  },
) {
  const { cronTaskId, sourceProjectId } = request;
  const { expectedRevision, target: position } = request.taskOrder;
  const container = containerOf(request.targetProjectId);
  const targetProjectId = projectIdOf(container);
  return withSidebarTaskLayoutTransaction(() => {
    assertSidebarTaskLayoutRevisionInTransaction(expectedRevision);
    const move = { group: { cronTaskId, sourceProjectId }, container, position, expectedRevision };
    const { group, layout } = moveCronGroupInTransaction(move);
    return {
      chatIds: group.chatIds,
      sourceGroupId: toSidebarCronGroupTaskId(cronTaskId, sourceProjectId),
      targetGroupId: toSidebarCronGroupTaskId(cronTaskId, targetProjectId),
      targetProjectId,
      layout,
    };
  });
}

/** Moves all executions of an automation rule in one project. */
export function moveAutomationGroupInTransaction(
  group: AutomationGroup,
  destination: Destination,
): SidebarTaskLayout {
  const chatIds = getActiveAutomationTaskGroup(group)?.memberChatIds;
  if (!chatIds) throw new LocalProjectError('CHAT_NOT_FOUND');
  const taskId = toSidebarAutomationGroupTaskId(group.ruleId, group.localProjectId);
  const layout = moveRowInLayout({ ...destination, taskId }, group.localProjectId, chatIds);
  const localProjectId = projectIdOf(destination.container);
  if (destination.container.type !== 'pinned' && localProjectId !== group.localProjectId) {
    enterProject(localProjectId, (updatedAt) => {
      for (const chatId of chatIds)
        updateChatProjectMembership({ chatId, localProjectId, updatedAt });
    });
  }
  return layout;
}

function moveCronGroupInTransaction(request: CronGroupMove): MovedCronGroup {
  const { cronTaskId, sourceProjectId } = request.group;
  const chatIds = getCronGroupProjectMembership(request);
  const orderId = toSidebarCronGroupTaskId(cronTaskId, sourceProjectId);
  const layout = moveRowInLayout({ ...request, taskId: orderId }, sourceProjectId, chatIds);
  const targetProjectId = projectIdOf(request.container);
  if (request.container.type !== 'pinned' && targetProjectId !== sourceProjectId) {
    const move = { taskId: cronTaskId, sourceProjectId, targetProjectId };
    enterProject(targetProjectId, (updatedAt) =>
      updateCronGroupProjectMembership({ ...move, updatedAt }, chatIds),
    );
  }
  return { group: { cronTaskId, sourceProjectId, chatIds }, layout };
}

/** Returns the group's runs. Throws if there are none, or if they are not the ones that the caller saw. */
function getCronGroupProjectMembership({ group, requireExactMembership }: CronGroupMove): string[] {
  const members = new Set(listActiveCronGroupChatIds(group.cronTaskId, group.sourceProjectId));
  if (members.size === 0) {
    throw new LocalProjectError('CHAT_NOT_FOUND', 'Cron task group was not found');
  }
  const seen = new Set(group.chatIds ?? members);
  const hasLostRuns = [...seen].some((chatId) => !members.has(chatId));
  if (hasLostRuns || (requireExactMembership && seen.size !== members.size)) {
    throw membershipChanged();
  }
  return [...members];
}

function membershipChanged(): LocalProjectError {
  return new LocalProjectError('PROJECT_CHANGED', 'Cron task group membership has changed');
}
