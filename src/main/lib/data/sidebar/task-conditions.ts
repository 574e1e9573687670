import { and, eq, isNull, type SQL, sql } from 'drizzle-orm';
import type { AutomationGroup } from '#shared/sidebar/group-ids.ts';
import { automationExecutionOrigin, isCronChat, sidebarGroup } from '../chats/core/chat-fields.ts';
import { nativeChatCondition } from '../chats/core/chat-conditions.ts';
import { chats } from '../chats/schema.ts';
import { chatIdentityCondition } from '../ownership.ts';
import { notCronExecutionChatPredicate } from '../scheduled-tasks/run-conditions.ts';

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
