import { and, eq, isNull, or, type SQL, sql } from 'drizzle-orm';
import {
  type AutomationGroup,
  fromSidebarAutomationGroupTaskId,
  fromSidebarCronGroupTaskId,
} from '#shared/sidebar/group-ids.ts';
import { automationExecutionOrigin, isCronChat, sidebarGroup } from '../chats/core/chat-fields.ts';
import { nativeChatCondition } from '../chats/core/chat-conditions.ts';
import { chats } from '../chats/schema.ts';
import { chatIdentityCondition } from '../ownership.ts';
import { notCronExecutionChatPredicate } from '../scheduled-tasks/run-conditions.ts';
import { taskRunLogs } from '../scheduled-tasks/schema.ts';
import { isAmong } from '../sync/presence.ts';

/** Restricts a list to some projects (null stands for no project) or to some rows of the sidebar. */
export type MembershipRange =
  | { projects: readonly (string | null)[] }
  | { orderIds: readonly string[] };

/** Selects the chats that the user has not put into one of the coloured groups of older versions. */
export function hasNoCustomGroup(): SQL {
  return sql`${sidebarGroup.sidebarGroupId.isUnset()} AND ${sidebarGroup.sidebarGroupColor.isUnset()}`;
}

/** Evaluates to the id of the automation rule whose group lists the chat, or to NULL. */
export function groupedAutomationRuleId(): SQL<string | null> {
  const ruleId = automationExecutionOrigin.memberSql('ruleId');
  const isGrouped = sql`typeof(${ruleId}) = 'text' AND ${isCronChat.isUnset()} AND ${hasNoCustomGroup()}`;
  return sql`iif(${isGrouped}, nullif(${ruleId}, ''), NULL)`;
}

export function isInProject(localProjectId: string | null): SQL {
  return sql`${chats.localProjectId} IS ${localProjectId}`;
}

/** Selects the current identity's native tasks in the namespace, including archived and deleted ones. */
export function ownTaskCondition(sessionNamespace: string): SQL {
  return and(
    chatIdentityCondition(),
    eq(chats.sessionNamespace, sessionNamespace),
    eq(chats.chatType, 'task'),
    nativeChatCondition(chats.ext),
  )!;
}

export function activeTaskCondition(sessionNamespace: string): SQL {
  const { archivedAt, deletedAt } = chats;
  return and(ownTaskCondition(sessionNamespace), isNull(archivedAt), isNull(deletedAt))!;
}

/** Selects the active tasks that are neither scheduled runs nor listed under a messaging channel. */
export function ordinaryTaskCondition(sessionNamespace: string): SQL {
  return and(
    activeTaskCondition(sessionNamespace),
    notCronExecutionChatPredicate(),
    noActiveImSource(sessionNamespace),
  )!;
}

/** Leaves out the chats that were spawned from an active chat of a messaging channel. */
export function noActiveImSource(sessionNamespace: string): SQL {
  return sql`NOT EXISTS (SELECT 1 FROM chats AS source
    WHERE source.id = ${chats.sourceChatId} AND source.chat_type = 'im'
      AND source.identity_key = ${chats.identityKey} AND source.session_namespace = ${sessionNamespace}
      AND source.archived_at IS NULL AND source.deleted_at IS NULL)`;
}

/** Selects the executions of an automation rule in one project, including archived and deleted ones. */
export function automationTaskGroupCondition(
  group: AutomationGroup & { sessionNamespace: string },
): SQL {
  return and(
    ownTaskCondition(group.sessionNamespace),
    isInProject(group.localProjectId),
    eq(groupedAutomationRuleId(), group.ruleId),
  )!;
}

/** Builds the condition of a range. With `cron`, the query must join `task_run_logs`. */
export function rangeCondition(
  range: MembershipRange | undefined,
  cron: boolean,
  sessionNamespace: string,
): SQL | undefined {
  if (!range) return undefined;
  if ('projects' in range) return anyOf(range.projects.map(isInProject));
  if (cron) {
    const groups = range.orderIds.flatMap((id) => fromSidebarCronGroupTaskId(id) ?? []);
    return anyOf(
      groups.map(({ cronTaskId, localProjectId }) =>
        and(eq(taskRunLogs.taskId, cronTaskId), isInProject(localProjectId)),
      ),
    );
  }
  const groups = range.orderIds.flatMap((id) => fromSidebarAutomationGroupTaskId(id) ?? []);
  return anyOf([
    isAmong(chats.id, range.orderIds),
    ...groups.map((group) => automationTaskGroupCondition({ ...group, sessionNamespace })),
  ]);
}

/** Unlike `or`, selects nothing for an empty list. */
function anyOf(alternatives: (SQL | undefined)[]): SQL {
  return or(...alternatives) ?? sql`0`;
}
