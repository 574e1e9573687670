import { and, eq, ne, type SQL } from 'drizzle-orm';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import {
  type AutomationGroup,
  fromSidebarAutomationGroupTaskId,
  fromSidebarCronGroupTaskId,
  toSidebarAutomationGroupTaskId,
  toSidebarCronGroupTaskId,
} from '#shared/sidebar/group-ids.ts';
import { chats } from '../chats/schema.ts';
import { getCurrentSessionNamespace } from '../chats/core/session-namespace.ts';
import { getDatabase } from '../db/database.ts';
import { chatIdentityCondition } from '../ownership.ts';
import { scheduledTasks, taskRunLogs } from '../scheduled-tasks/schema.ts';
import {
  activeTaskCondition,
  automationTaskGroupCondition,
  groupedAutomationRuleId,
  isInProject,
} from './task-conditions.ts';

/** Lists the active tasks of a sidebar row: the members of the group that the id names, or the task itself. */
export function listChatIdsOfRow(orderId: string): string[] {
  const cron = fromSidebarCronGroupTaskId(orderId);
  if (cron) return listActiveCronGroupChatIds(cron.cronTaskId, cron.localProjectId);
  const automation = fromSidebarAutomationGroupTaskId(orderId);
  return automation ? (getActiveAutomationTaskGroup(automation)?.memberChatIds ?? []) : [orderId];
}

/** Returns the active executions of an automation rule in one project, or undefined if there are none. */
export function getActiveAutomationTaskGroup(
  group: AutomationGroup,
): { memberChatIds: string[] } | undefined {
  const sessionNamespace = getCurrentSessionNamespace();
  const isMember = automationTaskGroupCondition({ ...group, sessionNamespace });
  const members = getDatabase()
    .select({ id: chats.id })
    .from(chats)
    .where(and(isMember, activeTaskCondition(sessionNamespace)))
    .all();
  return members.length > 0 ? { memberChatIds: members.map(({ id }) => id) } : undefined;
}

export function listActiveCronGroupChatIds(
  taskId: string,
  localProjectId: string | null,
): string[] {
  const isMember = and(eq(taskRunLogs.taskId, taskId), isInProject(localProjectId));
  return getDatabase()
    .selectDistinct({ id: chats.id })
    .from(taskRunLogs)
    .innerJoin(chats, eq(chats.id, taskRunLogs.chatId))
    .innerJoin(scheduledTasks, eq(scheduledTasks.id, taskRunLogs.taskId))
    .where(and(isMember, activeRunCondition(getCurrentSessionNamespace())))
    .all()
    .map(({ id }) => id);
}

/**
 * Returns the id that leaves the layout when the task is deleted for good, or null if its group has other
 * members. Archived and trashed members count, because they can be restored. The task must still exist.
 */
export function getPermanentlyRemovedTaskOrderId(taskId: string): string | null {
  const task = selectGroupKeys(eq(chats.id, taskId)).get();
  if (!task) return taskId;
  const { cronTaskId, ruleId, localProjectId } = task;
  const unlessShared = (orderId: string, isMember: SQL): string | null => {
    const isOther = and(ne(chats.id, taskId), isInProject(localProjectId), isMember);
    return selectGroupKeys(isOther).get() ? null : orderId;
  };
  if (cronTaskId !== null) {
    const orderId = toSidebarCronGroupTaskId(cronTaskId, localProjectId);
    return unlessShared(orderId, eq(taskRunLogs.taskId, cronTaskId));
  }
  if (ruleId === null) return taskId;
  const orderId = toSidebarAutomationGroupTaskId(ruleId, localProjectId);
  return unlessShared(orderId, eq(groupedAutomationRuleId(), ruleId));
}

function selectGroupKeys(condition: SQL | undefined) {
  return getDatabase()
    .select({
      cronTaskId: taskRunLogs.taskId,
      ruleId: groupedAutomationRuleId(),
      localProjectId: chats.localProjectId,
    })
    .from(chats)
    .leftJoin(taskRunLogs, eq(taskRunLogs.chatId, chats.id))
    .where(and(chatIdentityCondition(), condition));
}

/** The runs of a deleted scheduled task still count, so that their results stay within reach. */
function activeRunCondition(sessionNamespace: string): SQL | undefined {
  return and(
    activeTaskCondition(sessionNamespace),
    eq(scheduledTasks.identityKey, requireChatIdentityScope().identityKey),
    eq(scheduledTasks.sessionNamespace, sessionNamespace),
  );
}
