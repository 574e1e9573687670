import {
  index,
  integer,
  primaryKey,
  sqliteTable,
  text,
  uniqueIndex,
} from 'drizzle-orm/sqlite-core';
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
  (table) => [
    index('scheduled_tasks_owner').on(table.identityKey, table.sessionNamespace),
    index('scheduled_tasks_next_run').on(table.identityKey, table.nextRunAt),
  ],
);

const taskId = () =>
  text('task_id')
    .notNull()
    .references(() => scheduledTasks.id, { onDelete: 'cascade' });

const flag = (name: string) => integer(name, { mode: 'boolean' }).notNull().default(false);

/** One row for each run of a scheduled task. A row belongs to the task's identity. */
export const taskRunLogs = sqliteTable(
  'task_run_logs',
  {
    id: recordId(),
    taskId: taskId(),
    chatId: text('chat_id'),
    subChatId: text('sub_chat_id'),
    /** The time for which the run was scheduled. All times in this table are in milliseconds. */
    scheduledAt: integer('scheduled_at'),
    runAt: integer('run_at').notNull(),
    durationMs: integer('duration_ms'),
    status: text('status', { enum: ['running', 'ok', 'error', 'missed'] }).notNull(),
    /** Why the run failed or was missed. */
    error: text('error'),
    trigger: text('trigger', { enum: ['scheduled', 'manual'] }),
    /** The name of the model, as it was shown at the time of the run. */
    model: text('model'),
    /** A missed row stands for this many occurrences, starting at `scheduledAt`. */
    missedCount: integer('missed_count'),
  },
  (table) => [
    index('task_run_logs_task').on(table.taskId, table.runAt),
    index('task_run_logs_chat').on(table.chatId),
  ],
);

export const ADMISSION_STATES = [
  'local_initial_wait',
  'waiting_register',
  'registering',
  'queued',
  'granted',
  'requeueing',
  'local_granted',
  'running',
  'completed',
  'missed',
  'cancelled',
] as const;

/** One row for each planned occurrence. All integer times are in milliseconds. */
export const scheduledTaskAdmissions = sqliteTable(
  'scheduled_task_admissions',
  {
    id: recordId(),
    taskId: taskId(),
    scheduledAt: integer('scheduled_at').notNull(),
    state: text('state', { enum: ADMISSION_STATES }).notNull(),
    /** The version for optimistic locking. */
    operationVersion: integer('operation_version').notNull().default(0),
    protocolVersion: integer('protocol_version').notNull().default(2),
    /** True if the occurrence waits on the local timer without registering with the server. */
    localInitial: flag('local_initial'),
    accountId: text('account_id'),
    environmentKey: text('environment_key'),
    /** The server's id of the occurrence. */
    occurrenceId: text('occurrence_id'),
    /** The granted period on the server's clock, parsed and as it was received. */
    executeAt: integer('execute_at'),
    executeAtRaw: text('execute_at_raw'),
    expiresAt: integer('expires_at'),
    expiresAtRaw: text('expires_at_raw'),
    /** The server's clock minus ours. */
    clockOffsetMs: integer('clock_offset_ms'),
    nextPollAt: integer('next_poll_at'),
    nextRetryAt: integer('next_retry_at'),
    retryCount: integer('retry_count').notNull().default(0),
    requestStartedAt: integer('request_started_at'),
    requestId: text('request_id'),
    lastHttpStatus: integer('last_http_status'),
    /** Also holds the reason of a miss. */
    lastErrorCode: text('last_error_code'),
    /** True if the server was unreachable, so that the occurrence may run locally from `fallbackAt`. */
    fallbackEligible: flag('fallback_eligible'),
    /** True while the task's previous run holds the occurrence back. */
    waitingPrevious: flag('waiting_previous'),
    /** When to register with the server. */
    reserveAt: integer('reserve_at'),
    fallbackAt: integer('fallback_at'),
    /** When the miss was written to the run log. */
    projectedAt: integer('projected_at'),
    startedAt: integer('started_at'),
    requestBody: text('request_body'),
    ...recordTimes(),
  },
  (table) => [
    uniqueIndex('scheduled_task_admissions_occurrence').on(table.taskId, table.scheduledAt),
    index('scheduled_task_admissions_state').on(table.state, table.projectedAt),
  ],
);

/** Says up to which time the occurrences of a task's schedule have admission records. */
export const scheduledTaskMaterializations = sqliteTable('scheduled_task_materializations', {
  taskId: taskId().primaryKey(),
  schedule: text('schedule').notNull(),
  materializedThroughAt: integer('materialized_through_at').notNull(),
});

/** Holds what is known about the reliability of schedules, and the events about it that are not sent yet. */
export const cronTrackingFacts = sqliteTable(
  'cron_tracking_facts',
  {
    clientInstanceId: text('client_instance_id').notNull(),
    key: text('key').notNull(),
    value: text('value', { mode: 'json' }).notNull(),
    /** In milliseconds. */
    writtenAt: integer('written_at').notNull(),
  },
  (table) => [primaryKey({ columns: [table.clientInstanceId, table.key] })],
);
