import { index, integer, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { recordId, recordTimes, time } from '../db/columns.ts';

export const scheduledTasks = sqliteTable(
  'scheduled_tasks',
  {
    id: recordId(),
    name: text('name').notNull(),
    description: text('description').notNull().default(''),
    identityKey: text('identity_key'),
    sessionNamespace: text('session_namespace').notNull().default('standard'),
    /** JSON. */
    schedule: text('schedule').notNull(),
    /** JSON: what the agent is asked to do. */
    payload: text('payload').notNull(),
    enabled: integer('enabled', { mode: 'boolean' }).notNull().default(true),
    deleteAfterRun: integer('delete_after_run', { mode: 'boolean' }),
    missedRunPolicy: text('missed_run_policy').notNull().default('prompt'),
    /** Milliseconds. */
    nextRunAt: integer('next_run_at'),
    taskRevision: integer('task_revision').notNull().default(0),
    activeRunId: text('active_run_id'),
    runningAt: time('running_at'),
    projectId: text('project_id'),
    localProjectId: text('local_project_id'),
    sourceChatId: text('source_chat_id'),
    sourceSubChatId: text('source_sub_chat_id'),
    ...recordTimes(),
    deletedAt: time('deleted_at'),
  },
  (table) => [index('scheduled_tasks_owner').on(table.identityKey, table.sessionNamespace)],
);

export const taskRunLogs = sqliteTable(
  'task_run_logs',
  {
    id: recordId(),
    taskId: text('task_id')
      .notNull()
      .references(() => scheduledTasks.id, { onDelete: 'cascade' }),
    chatId: text('chat_id'),
    subChatId: text('sub_chat_id'),
    /** Milliseconds, like the other times of a run. */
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
