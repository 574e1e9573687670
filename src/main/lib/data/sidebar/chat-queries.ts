import {
  and,
  asc,
  type Column,
  desc,
  eq,
  getTableColumns,
  gt,
  isNotNull,
  isNull,
  lt,
  max,
  or,
  type SQL,
  sql,
} from 'drizzle-orm';
import { automationExecutionOrigin } from '../chats/core/chat-fields.ts';
import { nativeChatCondition } from '../chats/core/chat-conditions.ts';
import { chats } from '../chats/schema.ts';
import { getDatabase } from '../db/database.ts';
import { notCronExecutionChatPredicate } from '../scheduled-tasks/run-conditions.ts';
import { scheduledTasks, taskRunLogs } from '../scheduled-tasks/schema.ts';
import { isAmong } from '../sync/presence.ts';
import { hasNoCustomGroup } from './task-conditions.ts';

// Device sync runs these queries outside any identity scope, so the caller must pass the owner and the namespace
// among its extra conditions.

type Lifecycle = 'active' | 'archived' | 'deleted';
type Extra = readonly (SQL | undefined)[];

interface Page {
  limit: number;
  /** The last row of the previous page. `updatedAt` is the time by which the list is ordered. */
  after?: { updatedAt: Date; id: string };
}

const orderingTime: Record<Lifecycle, Column> = {
  active: chats.lastRoundStartedAt,
  archived: chats.archivedAt,
  deleted: chats.deletedAt,
};

/**
 * Selects the chats in one state of their lifecycle, after the page's cursor. The archive and the trash also hold those of
 * applications' agents, because users find nothing there otherwise.
 */
export function conditions(kind: Lifecycle, extra: Extra, page?: Page): SQL {
  const time = orderingTime[kind];
  const after = page?.after;
  return and(
    kind === 'active' ? nativeChatCondition(chats.ext) : undefined,
    kind === 'deleted' ? isNotNull(chats.deletedAt) : isNull(chats.deletedAt),
    kind === 'active' ? isNull(chats.archivedAt) : isNotNull(time),
    ...extra,
    after && or(lt(time, after.updatedAt), and(eq(time, after.updatedAt), gt(chats.id, after.id))),
  )!;
}

/** Reads all active chats by their last update, or one page of them by the start of their last turn. */
export function readActiveChatRows(extra: Extra, page?: Page): (typeof chats.$inferSelect)[] {
  const query = getDatabase()
    .select()
    .from(chats)
    .where(conditions('active', extra, page));
  if (!page) return query.orderBy(desc(chats.updatedAt), desc(chats.id)).all();
  return query.orderBy(desc(orderingTime.active), asc(chats.id)).limit(page.limit).all();
}

/** Reads the archive or the trash, newest first. The chats of scheduled runs come with their scheduled task. */
export function readHistoricalChatRows(kind: 'archived' | 'deleted', extra: Extra, page?: Page) {
  const query = getDatabase()
    .select({
      ...getTableColumns(chats),
      cronTaskName: max(scheduledTasks.name),
      cronRunAt: max(taskRunLogs.runAt),
    })
    .from(chats)
    .leftJoin(taskRunLogs, eq(taskRunLogs.chatId, chats.id))
    .leftJoin(scheduledTasks, eq(scheduledTasks.id, taskRunLogs.taskId))
    .where(conditions(kind, extra, page))
    .groupBy(chats.id)
    .orderBy(desc(orderingTime[kind]), asc(chats.id));
  return page ? query.limit(page.limit).all() : query.all();
}

/** Selects the active executions of automation rules that are listed in their rule's group. */
export function sidebarAutomationMemberConditions(extra: Extra): SQL {
  return conditions('active', [
    eq(chats.chatType, 'task'),
    notCronExecutionChatPredicate(),
    sql`${automationExecutionOrigin.typeSql()} = 'object'`,
    hasNoCustomGroup(),
    ...extra,
  ]);
}

/** Reads the members of all automation groups, newest first. `origin` is JSON text. */
export function readSidebarAutomationMembers(extra: Extra) {
  const { id, localProjectId, createdAt } = chats;
  const origin = sql<string>`${automationExecutionOrigin.sql()}`;
  return getDatabase()
    .select({ id, localProjectId, createdAt, origin })
    .from(chats)
    .where(sidebarAutomationMemberConditions(extra))
    .orderBy(desc(createdAt), asc(id))
    .all();
}

/** Reads one row for each scheduled run whose chat is active, the latest run first. */
export function readSidebarCronMembers(extra: Extra, identityKey?: string) {
  const isOwn = identityKey === undefined ? undefined : eq(scheduledTasks.identityKey, identityKey);
  return getDatabase()
    .select({ id: chats.id, taskId: taskRunLogs.taskId, localProjectId: chats.localProjectId })
    .from(taskRunLogs)
    .innerJoin(chats, eq(chats.id, taskRunLogs.chatId))
    .innerJoin(scheduledTasks, eq(scheduledTasks.id, taskRunLogs.taskId))
    .where(conditions('active', [...extra, isOwn]))
    .orderBy(desc(taskRunLogs.runAt), desc(chats.id), desc(taskRunLogs.id))
    .all();
}

/** Reads when the last turn started in each of the given chats that is active. */
export function readSidebarRoundStarts(extra: Extra, chatIds: readonly string[]) {
  return getDatabase()
    .select({ chatId: chats.id, lastRoundStartedAt: chats.lastRoundStartedAt })
    .from(chats)
    .where(conditions('active', [...extra, isAmong(chats.id, chatIds)]))
    .all();
}
