import { sql } from 'drizzle-orm';
import {
  index,
  integer,
  primaryKey,
  sqliteTable,
  text,
  uniqueIndex,
} from 'drizzle-orm/sqlite-core';
import type { SidebarPreferences } from '#shared/device-sync/metadata-api.ts';
import type { SidebarOrder } from '#shared/device-sync/sidebar-order.ts';

// Unlike other tables, these hold times in milliseconds, because they also serve as versions.

const scopeKey = () => text('scope_key').notNull();
const flag = (name: string) => integer(name, { mode: 'boolean' });
const json = (name: string) => text(name, { mode: 'json' });
const mappingId = () =>
  integer('mapping_id')
    .notNull()
    .references(() => metadataEntityMapping.mappingId, { onDelete: 'cascade' });

/** The kinds of entries that the user's computers share: tasks and projects. */
export type MetadataEntityType = 'session' | 'session_project';

/** A single row, which says whether changes are recorded. */
export const metadataCaptureState = sqliteTable('desktop_metadata_v2_sync_capture_state', {
  id: integer('id').primaryKey(),
  enabled: flag('enabled').notNull(),
});

/** The ids under which other devices know the tasks and projects. */
export const metadataEntityMapping = sqliteTable(
  'desktop_metadata_v2_entity_mapping',
  {
    mappingId: integer('mapping_id').primaryKey({ autoIncrement: true }),
    scopeKey: scopeKey(),
    entityType: text('entity_type').notNull().$type<MetadataEntityType>(),
    localEntityId: text('local_entity_id').notNull(),
    uploadEntityId: text('upload_entity_id').notNull(),
  },
  (table) => [
    uniqueIndex('desktop_metadata_v2_entity_local').on(
      table.scopeKey,
      table.entityType,
      table.localEntityId,
    ),
    uniqueIndex('desktop_metadata_v2_entity_upload').on(
      table.scopeKey,
      table.entityType,
      table.uploadEntityId,
    ),
  ],
);

/** The recorded state of each entry. It must be reported while `localRevision` is above `confirmedRevision`. */
export const metadataSyncObject = sqliteTable(
  'desktop_metadata_v2_sync_object',
  {
    mappingId: mappingId().primaryKey(),
    localRevision: integer('local_revision').notNull(),
    /** The revision that last changed what is reported. */
    contentRevision: integer('content_revision').notNull(),
    confirmedRevision: integer('confirmed_revision').notNull().default(0),
    /** The content revision that was last seen in the directory, or 0. */
    directoryRevision: integer('directory_revision').notNull().default(0),
    /** What the first upload has to confirm, if the entry belongs to it. */
    initializationTargetRevision: integer('initialization_target_revision'),
    /** The version that the service holds, while it is newer than ours. */
    serverAheadMs: integer('server_ahead_ms'),
    /** The version of the latest revision. It is higher than every version that was seen. */
    lastReportMs: integer('last_report_ms').notNull(),
    snapshot: json('snapshot').notNull(),
  },
  (table) => [
    index('desktop_metadata_v2_object_open')
      .on(table.mappingId)
      .where(sql`local_revision > confirmed_revision`),
  ],
);

/** The reports that the service has not confirmed yet. */
export const metadataSyncOperation = sqliteTable(
  'desktop_metadata_v2_sync_operation',
  {
    operationId: text('operation_id').primaryKey(),
    scopeKey: scopeKey(),
    mappingId: mappingId(),
    revision: integer('revision').notNull(),
    snapshot: json('snapshot').notNull(),
    reportMs: integer('report_ms').notNull(),
    status: text('status', {
      enum: ['pending', 'sending', 'retry_wait', 'unknown', 'blocked'],
    }).notNull(),
    /** The report as it was sent, so that it is repeated unchanged. */
    requestPayload: json('request_payload'),
    batchId: integer('batch_id'),
    attempts: integer('attempts').notNull().default(0),
    nextAttemptAt: integer('next_attempt_at').notNull().default(0),
    errorCode: text('error_code'),
    /** Whether the user may retry a blocked report. */
    replacementSafe: flag('replacement_safe').notNull().default(false),
  },
  (table) => [
    uniqueIndex('desktop_metadata_v2_operation_revision').on(table.mappingId, table.revision),
    index('desktop_metadata_v2_operation_due').on(
      table.scopeKey,
      table.status,
      table.nextAttemptAt,
    ),
    index('desktop_metadata_v2_operation_batch').on(table.batchId),
  ],
);

/** One row for each request with reports that is not settled. */
export const metadataSyncBatch = sqliteTable('desktop_metadata_v2_sync_batch', {
  batchId: integer('batch_id').primaryKey({ autoIncrement: true }),
  scopeKey: scopeKey(),
  status: text('status', { enum: ['sending', 'retry', 'paused'] }).notNull(),
});

/** How far the first upload of a scope has come. */
export const metadataSyncBootstrap = sqliteTable('desktop_metadata_v2_sync_bootstrap', {
  scopeKey: text('scope_key').primaryKey(),
  userId: text('user_id').notNull(),
  orgId: text('org_id'),
  identityKey: text('identity_key').notNull(),
  deviceId: text('device_id').notNull(),
  /** Tells two installations with the same device id apart. */
  sourceInstanceId: text('source_instance_id').notNull(),
  namespace: text('namespace').notNull(),
  isolated: flag('isolated').notNull(),
  status: text('status', { enum: ['projects', 'sessions', 'uploading', 'completed'] }).notNull(),
  /** The last entry of each kind that was recorded. */
  projectCursor: text('project_cursor').notNull().default(''),
  sessionCursor: text('session_cursor').notNull().default(''),
  /** Null unless the entries are to be compared with the directory. */
  auditCursor: text('audit_cursor'),
  ownershipRevision: integer('ownership_revision').notNull().default(0),
  reconciledOwnershipRevision: integer('reconciled_ownership_revision').notNull().default(0),
  targetWatermark: integer('target_watermark'),
  completedAt: integer('completed_at'),
  initializationError: text('initialization_error'),
});

/** The entries that cannot be reported, and why. */
export const metadataSyncIssue = sqliteTable(
  'desktop_metadata_v2_sync_issue',
  {
    issueId: text('issue_id').primaryKey(),
    scopeKey: scopeKey(),
    entityType: text('entity_type').notNull().$type<MetadataEntityType>(),
    localEntityId: text('local_entity_id').notNull(),
    errorCode: text('error_code').notNull(),
    nextAttemptAt: integer('next_attempt_at').notNull(),
    status: text('status', { enum: ['pending', 'resolved'] }).notNull(),
  },
  (table) => [
    uniqueIndex('desktop_metadata_v2_issue_entity').on(
      table.scopeKey,
      table.entityType,
      table.localEntityId,
    ),
  ],
);

/** Was written by earlier versions, which created projects in the directory. */
export const metadataProjectCreation = sqliteTable(
  'desktop_metadata_v2_project_creation',
  {
    intentId: text('intent_id').notNull(),
    scopeKey: scopeKey(),
    name: text('name').notNull(),
    status: text('status', { enum: ['unknown', 'completed', 'failed'] }).notNull(),
    projectId: text('project_id'),
  },
  (table) => [primaryKey({ columns: [table.scopeKey, table.name] })],
);

/** The entries of other computers, as the directory has last listed them. */
export const metadataCache = sqliteTable(
  'desktop_metadata_v2_metadata_cache',
  {
    scopeKey: scopeKey(),
    uploadId: text('upload_id').notNull(),
    payload: json('payload').notNull(),
  },
  (table) => [primaryKey({ columns: [table.scopeKey, table.uploadId] })],
);

/** The entries of which it is not known what the service holds. */
export const metadataUncertainty = sqliteTable(
  'desktop_metadata_v2_metadata_uncertainty',
  { scopeKey: scopeKey(), uploadId: text('upload_id').notNull(), state: text('state') },
  (table) => [primaryKey({ columns: [table.scopeKey, table.uploadId] })],
);

/** The ids under which other devices know the scheduled tasks. */
export const metadataSchedulerMapping = sqliteTable(
  'desktop_metadata_v2_scheduler_mapping',
  {
    scopeKey: scopeKey(),
    entityType: text('entity_type').notNull(),
    uploadEntityId: text('upload_entity_id').notNull(),
  },
  (table) => [primaryKey({ columns: [table.scopeKey, table.entityType, table.uploadEntityId] })],
);

/** The scheduled task that each run belongs to. */
export const metadataSchedulerContext = sqliteTable('desktop_metadata_v2_sync_scheduler_context', {
  mappingId: mappingId().primaryKey(),
  taskId: text('task_id').notNull(),
});

interface AgreedArrangement {
  order: SidebarOrder;
  sort: SidebarPreferences;
}

/** The arrangement of the sidebar on which this computer and the others last agreed. */
export const metadataSidebarOrder = sqliteTable('desktop_metadata_v2_sidebar_order', {
  scopeKey: text('scope_key').primaryKey(),
  revision: integer('revision').notNull(),
  agreedOrder: json('agreed_order').notNull().$type<AgreedArrangement>(),
});
