import { index, integer, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { recordId, recordTimes, time } from '../db/columns.ts';

/** Tasks that the agent runs on a schedule. Deleted tasks keep their rows, so that the deletion can sync. */
export const scheduledTasks = sqliteTable(
  'scheduled_tasks',
  {
    id: recordId(),
    name: text('name').notNull(),
    description: text('description').notNull().default(''),
    identityKey: text('identity_key'),
    /** The app mode that the task belongs to. */
    sessionNamespace: text('session_namespace').notNull().default('standard'),
    /** JSON: a single time, an interval or a cron expression. */
    schedule: text('schedule').notNull(),
    /** JSON: the request that is sent to the agent. */
    payload: text('payload').notNull(),
    enabled: integer('enabled', { mode: 'boolean' }).notNull().default(true),
    deleteAfterRun: integer('delete_after_run', { mode: 'boolean' }),
    /** How to handle runs that were due while the application was closed. */
    missedRunPolicy: text('missed_run_policy').notNull().default('prompt'),
    /** In milliseconds; null when no run is scheduled. */
    nextRunAt: integer('next_run_at'),
    /** The version for optimistic locking. It grows with each change. */
    taskRevision: integer('task_revision').notNull().default(0),
    activeRunId: text('active_run_id'),
    runningAt: time('running_at'),
    projectId: text('project_id'),
    localProjectId: text('local_project_id'),
    /** The chat and conversation in which the user created the task. */
    sourceChatId: text('source_chat_id'),
    sourceSubChatId: text('source_sub_chat_id'),
    ...recordTimes(),
    deletedAt: time('deleted_at'),
  },
  (table) => [index('scheduled_tasks_owner').on(table.identityKey, table.sessionNamespace)],
);

/** One row for each run of a scheduled task. A row belongs to the task's identity. */
export const taskRunLogs = sqliteTable(
  'task_run_logs',
  {
    id: recordId(),
    taskId: text('task_id')
      .notNull()
      .references(() => scheduledTasks.id, { onDelete: 'cascade' }),
    chatId: text('chat_id'),
    subChatId: text('sub_chat_id'),
    /** The time for which the run was scheduled. All times in this table are in milliseconds. */
    scheduledAt: integer('scheduled_at'),
    runAt: integer('run_at').notNull(),
    durationMs: integer('duration_ms'),
    status: text('status', { enum: ['running', 'ok', 'error'] }).notNull(),
    error: text('error'),
  },
  (table) => [
    index('task_run_logs_task').on(table.taskId, table.runAt),
    index('task_run_logs_chat').on(table.chatId),
  ],
);
