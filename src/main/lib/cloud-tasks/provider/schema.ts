import { index, integer, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import type { CreateSession } from '#shared/cloud-sessions/protocol.ts';
import type { CloudWindowDraft } from '#shared/cloud-tasks/window-draft.ts';

/** Holds the messages to cloud tasks whose delivery is not settled, and drafts that the user has not recovered. */
export const cloudAttempts = sqliteTable(
  'cloud_attempts',
  {
    /** Also the `Idempotency-Key` of the request. */
    attemptId: text('attempt_id').primaryKey(),
    identityKey: text('identity_key').notNull(),
    operation: text('operation', { enum: ['create', 'continue'] }).notNull(),
    /** The task that is continued. Absent for a new task until the service has created it. */
    taskId: text('task_id'),
    /** In milliseconds. */
    registeredAt: integer('registered_at').notNull(),
    draftRevision: integer('draft_revision').notNull(),
    request: text('request', { mode: 'json' }).$type<CreateSession>().notNull(),
    /** What the window can restore if the message has failed. */
    draft: text('draft', { mode: 'json' }).$type<CloudWindowDraft>(),
    projectAssignment: text('project_assignment'),
    hasFailed: integer('has_failed', { mode: 'boolean' }).notNull(),
    errorCode: text('error_code'),
  },
  (table) => [index('cloud_attempts_owner').on(table.identityKey, table.registeredAt)],
);
