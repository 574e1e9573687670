import { and, desc, eq, gte, inArray, isNull, not, or, type SQL, sql } from 'drizzle-orm';
import type { Dispose } from '#shared/async/disposable.ts';
import {
  toSidebarAutomationGroupTaskId,
  toSidebarCronGroupTaskId,
} from '#shared/sidebar/group-ids.ts';
import type { SidebarTask } from '#shared/sidebar/sidebar-records.ts';
import {
  agentExecutionOwner,
  automationExecutionOrigin,
  statusFields,
} from '../chats/core/chat-fields.ts';
import { onConversationChanged } from '../chats/core/conversation-changes.ts';
import { chats } from '../chats/schema.ts';
import { getCurrentSessionNamespace } from '../chats/core/session-namespace.ts';
import { getDatabase } from '../db/database.ts';
import { chatIdentityCondition } from '../ownership.ts';
import { hasNoRunLog } from '../scheduled-tasks/run-conditions.ts';
import {
  activeTaskCondition,
  groupedAutomationRuleId,
  isInProject,
  ordinaryTaskCondition,
} from './task-conditions.ts';
import { listChatIdsOfRow } from './task-groups.ts';

// These functions read the stored state only. `showTaskStates` adds what is running and what is unread.

type Row = [
  id: string,
  name: string | null,
  localProjectId: string | null,
  createdAt: number,
  activityAt: number,
  hasFailed: 0 | 1 | null,
  /** A JSON array of the scheduled task's id and name. */
  run: string | null,
  ruleId: string | null,
  ruleName: string | null,
];

const newestFirst = [desc(chats.lastRoundStartedAt), desc(chats.id)];

/** Lists what the sidebar shows, most recently used first: ordinary tasks, and scheduled runs with their group. */
export function listActiveTasks(limit: number, after?: SidebarTask): SidebarTask[] {
  const cursor =
    after &&
    sql`(${chats.lastRoundStartedAt}, ${chats.id}) < (${+after.activityAt / 1000}, ${after.id})`;
  const query = selectTasks().where(and(isListed(), cursor));
  return toTasks(query.orderBy(...newestFirst).limit(limit));
}

/** Lists the ordinary tasks, most recently used first. Frequent scheduled runs would crowd them out of a menu. */
export function listOrdinaryTasks(limit: number): SidebarTask[] {
  const query = selectTasks().where(ordinaryTaskCondition(getCurrentSessionNamespace()));
  return toTasks(query.orderBy(...newestFirst).limit(limit));
}

/**
 * Lists the conversations in which the agents of applications work by application, most recently used first. With
 * `chatIds`, it lists only those among them.
 */
export function listAgentTasks(chatIds?: readonly string[]): Map<string, SidebarTask[]> {
  const appId = agentExecutionOwner.memberSql('appId');
  const rows = getDatabase()
    .select({ ...taskColumns(), appId })
    .from(chats)
    .where(
      and(
        chatIds && inArray(chats.id, [...chatIds]),
        sql`typeof(${appId}) = 'text'`,
        chatIdentityCondition(),
        eq(chats.sessionNamespace, getCurrentSessionNamespace()),
        eq(chats.chatType, 'task'),
        isNull(chats.archivedAt),
        isNull(chats.deletedAt),
      ),
    )
    .orderBy(...newestFirst)
    .values() as [...Row, string][];
  const groups = new Map<string, SidebarTask[]>();
  for (const [index, task] of toTasks({ values: () => rows }).entries()) {
    const owner = rows[index]!.at(-1) as string;
    if (groups.has(owner)) groups.get(owner)!.push(task);
    else groups.set(owner, [task]);
  }
  return groups;
}

/** Returns those of the tasks in which agents of applications work. */
export function readAgentTasks(chatIds: readonly string[]): SidebarTask[] {
  return [...listAgentTasks(chatIds).values()].flat();
}

/** Calls the listener whenever `listAgentTasks` may return something else. */
export function onAgentTasksChanged(listener: () => void): Dispose {
  const { id, ext } = chats;
  return onConversationChanged(({ chatId, type }) => {
    // The row of a deleted chat can no longer be read.
    const row =
      type === 'updated' && getDatabase().select({ ext }).from(chats).where(eq(id, chatId)).get();
    if (!row || agentExecutionOwner.read(row)) listener();
  });
}

/** Reads the listed tasks among the ids, in no particular order. A group's id stands for all its members. */
export function readActiveTasks(orderIds: readonly string[]): SidebarTask[] {
  const chatIds = JSON.stringify([...new Set(orderIds.flatMap(listChatIdsOfRow))]);
  // CROSS JOIN makes SQLite start from the ids instead of scanning all active tasks.
  const query = getDatabase()
    .select(taskColumns())
    .from(sql`json_each(${chatIds}) AS named CROSS JOIN chats ON chats.id = named.value`);
  return toTasks(query.where(isListed()));
}

/** Reads the top of a project, or of Recent for null: the placed rows and all tasks used since the given time. */
export function readTopOfSection(
  localProjectId: string | null,
  placed: readonly string[],
  since: number,
): SidebarTask[] {
  const tasks = readActiveTasks(placed).filter((task) => task.localProjectId === localProjectId);
  if (since === Infinity) return tasks;
  const isRecent = gte(chats.lastRoundStartedAt, new Date(since));
  const query = selectTasks().where(and(isListed(), isInProject(localProjectId), isRecent));
  return [...new Map([...tasks, ...toTasks(query)].map((task) => [task.id, task])).values()];
}

function isListed(): SQL | undefined {
  const namespace = getCurrentSessionNamespace();
  const isOrdinaryOrRun = or(ordinaryTaskCondition(namespace), not(hasNoRunLog()));
  return and(activeTaskCondition(namespace), isOrdinaryOrRun);
}

function selectTasks() {
  return getDatabase().select(taskColumns()).from(chats);
}

function taskColumns() {
  return {
    id: sql`chats.id`,
    name: sql`chats.name`,
    localProjectId: sql`chats.local_project_id`,
    createdAt: sql`chats.created_at`,
    activityAt: sql`chats.last_round_started_at`,
    hasFailed: sql`${statusFields.taskStatus.sql()} IN ('failed', 'interrupted')`,
    run: sql`(SELECT json_array(tasks.id, tasks.name) FROM task_run_logs
      JOIN scheduled_tasks AS tasks ON tasks.id = task_id WHERE chat_id = chats.id LIMIT 1)`,
    ruleId: groupedAutomationRuleId(),
    ruleName: automationExecutionOrigin.memberSql('ruleName'),
  };
}

/** Reads the rows as arrays, which is twice as fast for many thousands of tasks. */
function toTasks(query: { values(): unknown }): SidebarTask[] {
  return (query.values() as Row[]).map((row) => {
    const [id, name, localProjectId, createdAt, activityAt, hasFailed] = row;
    const group = readGroup(row);
    return {
      id,
      name,
      localProjectId,
      createdAt: new Date(createdAt * 1000),
      activityAt: new Date(activityAt * 1000),
      state: hasFailed ? 'failed' : 'idle',
      isUnread: false,
      ...(group && { group }),
    };
  });
}

function readGroup([, name, projectId, , , , run, ruleId, ruleName]: Row): SidebarTask['group'] {
  if (run) {
    const [cronTaskId, cronTaskName] = JSON.parse(run) as [string, string];
    return { id: toSidebarCronGroupTaskId(cronTaskId, projectId), name: cronTaskName };
  }
  if (ruleId === null) return undefined;
  return { id: toSidebarAutomationGroupTaskId(ruleId, projectId), name: ruleName ?? name ?? '' };
}
