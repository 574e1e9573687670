import { and, desc, eq, isNull, type SQL, sql } from 'drizzle-orm';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { chats } from '#main/lib/data/chats/schema.ts';
import { getCurrentSessionNamespace } from '#main/lib/data/chats/core/session-namespace.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import {
  chatIdentityCondition,
  checkChatIdentityAccess,
  checkSubChatIdentityAccess,
} from '#main/lib/data/ownership.ts';
import { localProjects } from '#main/lib/data/projects/schema.ts';
import {
  scheduledTasks as tasks,
  taskRunLogs as runs,
} from '#main/lib/data/scheduled-tasks/schema.ts';
import { hasErrorCode } from '#shared/errors.ts';
import type { RunLogQuery, RunRow, ScheduledTask } from '#shared/scheduled-tasks/records.ts';
import { parseSchedule } from '#shared/scheduled-tasks/schedule.ts';
import type { AgreedAccessSeal } from './agreed-access.ts';
import { parseCronPayload } from './payload.ts';

/** Lists the tasks of the current identity and app mode, newest first, or only the one with that id. */
export function listScheduledTasks(
  taskId?: string,
  openAccess?: AgreedAccessSeal['open'],
): ScheduledTask[] {
  const latest = (column: string) =>
    sql`(SELECT ${sql.raw(column)} FROM task_run_logs WHERE task_id = scheduled_tasks.id
         ORDER BY run_at DESC LIMIT 1)`;
  const rows = getDatabase()
    .select({
      task: tasks,
      status: latest('status').mapWith(String),
      runAt: latest('run_at').mapWith(Number),
      chatId: sql<string | null>`(SELECT chat_id FROM task_run_logs WHERE id = active_run_id)`,
    })
    .from(tasks)
    .where(and(isVisibleTask(), isNull(tasks.deletedAt), taskId ? eq(tasks.id, taskId) : undefined))
    .orderBy(desc(tasks.createdAt), desc(tasks.id))
    .all();
  return rows.map(({ task, status, runAt, chatId }) => {
    const { id, name, description, localProjectId, enabled, nextRunAt, taskRevision } = task;
    const payload = parseCronPayload(task.payload);
    const { message = '', model, cwd, application, chatAccount } = payload ?? {};
    return {
      id,
      name,
      description,
      localProjectId,
      enabled,
      nextRunAt,
      taskRevision,
      schedule: parseSchedule(task.schedule) ?? null,
      payload: { message, model, cwd },
      agreedAccess: openAccess?.(task) ?? null,
      ...(application && { application }),
      ...(chatAccount?.isLost && { hasLostChatAccount: true }),
      activeRun: task.activeRunId === null ? null : { chatId },
      lastRun: status ? { status, runAt } : null,
    };
  });
}

/** Lists runs and misses, newest first. Those of deleted tasks are included. */
export function listRunLogs({ taskId, localProjectId, limit, offset }: RunLogQuery): RunRow[] {
  const rows = getDatabase()
    .select({
      run: runs,
      taskName: tasks.name,
      taskDescription: tasks.description,
      isChatPresent: sql<number>`${chats.id} IS NOT NULL AND ${chats.deletedAt} IS NULL`,
      localProjectId: localProjects.id,
      localProjectName: localProjects.name,
    })
    .from(runs)
    .innerJoin(tasks, eq(tasks.id, runs.taskId))
    .leftJoin(chats, and(eq(chats.id, runs.chatId), chatIdentityCondition()))
    .leftJoin(localProjects, eq(localProjects.id, chats.localProjectId))
    .where(
      and(
        isVisibleTask(),
        taskId ? eq(runs.taskId, taskId) : undefined,
        localProjectId ? eq(chats.localProjectId, localProjectId) : undefined,
      ),
    )
    .orderBy(desc(runs.runAt), desc(runs.id))
    .limit(limit)
    .offset(offset)
    .all();
  return sanitizeExecutionLogLinks(
    rows.map(({ run, isChatPresent, ...names }) => ({
      ...run,
      ...names,
      key: `local/${run.id}`,
      location: 'local',
      chatExists: run.chatId === null ? null : Boolean(isChatPresent),
      durationOverflow: false,
      createdAt: new Date(run.runAt),
    })),
  );
}

/** Lists the projects that hold the chat of at least one run. */
export function listRunLogLocalProjects(): { id: string; name: string }[] {
  return getDatabase()
    .selectDistinct({ id: localProjects.id, name: localProjects.name })
    .from(runs)
    .innerJoin(tasks, eq(tasks.id, runs.taskId))
    .innerJoin(chats, eq(chats.id, runs.chatId))
    .innerJoin(localProjects, eq(localProjects.id, chats.localProjectId))
    .where(and(isVisibleTask(), chatIdentityCondition(), isNull(localProjects.deletedAt)))
    .all();
}

/** Lists the conversations of a task's runs that are neither archived nor in the trash. */
export function getExecutionConversations(
  taskId: string,
): { chatId: string; subChatId: string | null }[] {
  const isActive = and(chatIdentityCondition(), isNull(chats.deletedAt), isNull(chats.archivedAt));
  return getDatabase()
    .select({ chatId: chats.id, subChatId: runs.subChatId })
    .from(runs)
    .innerJoin(chats, eq(chats.id, runs.chatId))
    .where(and(eq(runs.taskId, taskId), isActive))
    .all();
}

/** Removes the links to chats that another identity has claimed. */
function sanitizeExecutionLogLinks(rows: RunRow[]): RunRow[] {
  return rows.map((row) => {
    if (row.chatId === null) return { ...row, subChatId: null };
    try {
      checkChatIdentityAccess(row.chatId);
      if (row.subChatId !== null) checkSubChatIdentityAccess(row.subChatId);
      return row;
    } catch (error) {
      if (!hasErrorCode(error, 'IDENTITY_OWNER_MISMATCH')) throw error;
      return { ...row, chatId: null, subChatId: null, chatExists: null };
    }
  });
}

function isVisibleTask(): SQL | undefined {
  return and(
    eq(tasks.identityKey, requireChatIdentityScope().identityKey),
    eq(tasks.sessionNamespace, getCurrentSessionNamespace()),
  );
}
