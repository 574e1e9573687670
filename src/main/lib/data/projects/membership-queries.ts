import { and, count, desc, eq, isNotNull, isNull, max, sql } from 'drizzle-orm';
import { toSidebarAutomationGroupTaskId } from '#shared/sidebar/group-ids.ts';
import { chats } from '../chats/schema.ts';
import { getCurrentSessionNamespace } from '../chats/core/session-namespace.ts';
import { getDatabase } from '../db/database.ts';
import { chatIdentityCondition } from '../ownership.ts';
import { hasNoRunLog } from '../scheduled-tasks/run-conditions.ts';
import {
  activeTaskCondition,
  groupedAutomationRuleId,
  type MembershipRange,
  noActiveImSource,
  ordinaryTaskCondition,
  rangeCondition,
} from '../sidebar/task-conditions.ts';
import { isAmong } from '../sync/presence.ts';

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

/** Lists the active tasks in the range, without recorded runs and tasks listed under a messaging channel. */
export function listActiveTaskProjectMembershipRecords(
  sessionNamespace = getCurrentSessionNamespace(),
  range?: MembershipRange,
) {
  const isListed = and(
    activeTaskCondition(sessionNamespace),
    rangeCondition(range, false, sessionNamespace),
    noActiveImSource(sessionNamespace),
    hasNoRunLog(),
  );
  return { chats: getDatabase().select(listColumns).from(chats).where(isListed).all() };
}

/** Returns, for each project with active tasks, when one of them was last updated. */
export function listActiveProjectActivityTasks(
  sessionNamespace: string,
  projectIds?: readonly string[],
) {
  const isInProjects = projectIds ? isAmong(localProjectId, projectIds) : isNotNull(localProjectId);
  return getDatabase()
    .select({ localProjectId, updatedAt: max(updatedAt) })
    .from(chats)
    .where(and(activeTaskCondition(sessionNamespace), isInProjects))
    .groupBy(localProjectId)
    .all();
}

/** Returns the projects of those chats that have one and are not deleted. The ids are matched in any case. */
export function listExecutionChatProjectMemberships(
  chatIds: readonly string[],
  sessionNamespace = getCurrentSessionNamespace(),
) {
  return getDatabase()
    .select({ chatId: id, localProjectId })
    .from(chats)
    .where(
      and(
        chatIdentityCondition(),
        eq(chats.sessionNamespace, sessionNamespace),
        isNull(chats.deletedAt),
        isNotNull(localProjectId),
        sql`lower(${id}) IN (SELECT lower(value) FROM json_each(${JSON.stringify(chatIds)}))`,
      ),
    )
    .all();
}

/** Returns the project of the most recently updated ordinary task, or undefined if there is no such task. */
export function getLatestOrdinaryTaskProjectMembership(
  sessionNamespace = getCurrentSessionNamespace(),
): { localProjectId: string | null } | undefined {
  return getDatabase()
    .select({ localProjectId })
    .from(chats)
    .where(ordinaryTaskCondition(sessionNamespace))
    .orderBy(desc(updatedAt), desc(id))
    .limit(1)
    .get();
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
