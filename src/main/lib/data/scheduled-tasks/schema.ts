import { index, integer, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { recordId, recordTimes, time } from '../db/columns.ts';

/** What the agent is to do by itself, and when. Deleted ones stay as rows, so that other devices hear of it. */
export const scheduledTasks = sqliteTable(
  'scheduled_tasks',
  {
    id: recordId(),
    name: text('name').notNull(),
    description: text('description').notNull().default(''),
    identityKey: text('identity_key'),
    /** The app mode that the task belongs to. */
    sessionNamespace: text('session_namespace').notNull().default('standard'),
    /** JSON: at one time, again and again, or by a cron expression. */
    schedule: text('schedule').notNull(),
    /** JSON: what the agent is asked. */
    payload: text('payload').notNull(),
    enabled: integer('enabled', { mode: 'boolean' }).notNull().default(true),
    deleteAfterRun: integer('delete_after_run', { mode: 'boolean' }),
    /** What happens about times that passed while the application was closed. */
    missedRunPolicy: text('missed_run_policy').notNull().default('prompt'),
    /** In milliseconds; null when nothing is planned. */
    nextRunAt: integer('next_run_at'),
    /** Grows with each change, so that nobody writes over what he has not seen. */
    taskRevision: integer('task_revision').notNull().default(0),
    activeRunId: text('active_run_id'),
    runningAt: time('running_at'),
    projectId: text('project_id'),
    localProjectId: text('local_project_id'),
    /** Where the user asked for it. */
    sourceChatId: text('source_chat_id'),
    sourceSubChatId: text('source_sub_chat_id'),
    ...recordTimes(),
    deletedAt: time('deleted_at'),
  },
  (table) => [index('scheduled_tasks_owner').on(table.identityKey, table.sessionNamespace)],
);

/** One row a run. It belongs to whom the task belongs. */
export const taskRunLogs = sqliteTable(
  'task_run_logs',
  {
    id: recordId(),
    taskId: text('task_id')
      .notNull()
      .references(() => scheduledTasks.id, { onDelete: 'cascade' }),
    chatId: text('chat_id'),
    subChatId: text('sub_chat_id'),
    /** The planned time that the run served, in milliseconds like the others here. */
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
