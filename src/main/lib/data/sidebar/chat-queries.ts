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
} from 'drizzle-orm';
import { nativeChatCondition } from '../chats/core/chat-conditions.ts';
import { chats } from '../chats/schema.ts';
import { getDatabase } from '../db/database.ts';
import { scheduledTasks, taskRunLogs } from '../scheduled-tasks/schema.ts';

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
