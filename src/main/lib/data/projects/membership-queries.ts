import { and, count, eq, sql } from 'drizzle-orm';
import { toSidebarAutomationGroupTaskId } from '#shared/sidebar/group-ids.ts';
import { chats } from '../chats/schema.ts';
import { getCurrentSessionNamespace } from '../chats/core/session-namespace.ts';
import { getDatabase } from '../db/database.ts';
import { chatIdentityCondition } from '../ownership.ts';
import {
  activeTaskCondition,
  groupedAutomationRuleId,
  ordinaryTaskCondition,
} from '../sidebar/task-conditions.ts';

type Movability =
  | { status: 'not-found' | 'not-movable' }
  | { status: 'movable'; localProjectId: string | null; automationGroupId?: string };

const { id, name, localProjectId, chatType, ext, createdAt, updatedAt } = chats;
const listColumns = { id, name, localProjectId, chatType, ext, createdAt, updatedAt };

export function getChatProjectMembershipRecord(chatId: string) {
  const { sessionNamespace, sourceChatId, archivedAt, deletedAt } = chats;
  return getDatabase()
    .select({ ...listColumns, sessionNamespace, sourceChatId, archivedAt, deletedAt })
    .from(chats)
    .where(and(eq(id, chatId), chatIdentityCondition()))
    .get();
}

/** Tells whether a task may change its project on its own. Only active ordinary tasks may. */
export function inspectMovableTaskProjectMembership(
  chatId: string,
  sessionNamespace = getCurrentSessionNamespace(),
): Movability {
  const record = getChatProjectMembershipRecord(chatId);
  if (record?.sessionNamespace !== sessionNamespace) return { status: 'not-found' };
  const task = getDatabase()
    .select({ ruleId: groupedAutomationRuleId() })
    .from(chats)
    .where(and(eq(id, chatId), ordinaryTaskCondition(sessionNamespace)))
    .get();
  if (!task) return { status: 'not-movable' };
  const movable = { status: 'movable', localProjectId: record.localProjectId } as const;
  if (task.ruleId === null) return movable;
  const automationGroupId = toSidebarAutomationGroupTaskId(task.ruleId, record.localProjectId);
  return { ...movable, automationGroupId };
}

export function getProjectChatArchiveImpact(projectId: string): {
  activeTaskCount: number;
  totalAssignedCount: number;
} {
  const isActive = activeTaskCondition(getCurrentSessionNamespace());
  return getDatabase()
    .select({
      activeTaskCount: sql<number>`count(*) FILTER (WHERE ${isActive})`,
      totalAssignedCount: count(),
    })
    .from(chats)
    .where(and(eq(localProjectId, projectId), chatIdentityCondition()))
    .get()!;
}
