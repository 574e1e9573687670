import { sql } from 'drizzle-orm';
import {
  blob,
  index,
  integer,
  primaryKey,
  sqliteTable,
  text,
  uniqueIndex,
} from 'drizzle-orm/sqlite-core';
import { chats } from '#main/lib/data/chats/schema.ts';
import { recordTimes, time } from '#main/lib/data/db/columns.ts';

const now = () => new Date();
const sessionId = () =>
  text('session_id')
    .notNull()
    .references(() => chats.id, { onDelete: 'cascade' });

/** The log of each task that other devices can read. */
export const sessionEventStreams = sqliteTable('session_event_streams', {
  sessionId: sessionId().primaryKey(),
  /** The computer whose log it is. */
  runtimeId: text('runtime_id').notNull(),
  /** Changes when the log is replaced, so that readers notice it. */
  eventStreamId: text('event_stream_id').notNull(),
  /** The number of the last event, or 0. */
  highWatermarkSeq: integer('high_watermark_seq').notNull().default(0),
  /** How far the earlier messages were added. Null if that has not begun. */
  backfillState: text('backfill_state'),
  backfillCursorMessageId: text('backfill_cursor_message_id'),
  lastRotationReason: text('last_rotation_reason'),
  rotatedAt: time('rotated_at'),
});

/** The events of the logs. Each is one message of the agent client protocol. */
export const sessionEvents = sqliteTable(
  'session_events',
  {
    id: integer('id').primaryKey({ autoIncrement: true }),
    sessionId: sessionId(),
    eventStreamId: text('event_stream_id').notNull(),
    runtimeId: text('runtime_id').notNull(),
    eventId: text('event_id').notNull(),
    /** Names what the event was made from, so that it is not added twice. */
    sourceEventId: text('source_event_id').notNull(),
    seq: integer('seq').notNull(),
    /** The JSON list of the numbers that the row stands for. */
    seqIds: text('seq_ids').notNull(),
    turnId: text('turn_id'),
    payload: blob('payload', { mode: 'buffer' }).notNull(),
    /** An ISO 8601 time. */
    occurredAt: text('occurred_at').notNull(),
    /** When the gateway had taken or refused the event. */
    ackedAt: time('acked_at'),
    /** Whether the event is only read from the log and never sent. */
    pullOnly: integer('pull_only', { mode: 'boolean' }).notNull().default(false),
    createdAt: time('created_at').notNull().$defaultFn(now),
  },
  (table) => [
    uniqueIndex('session_events_seq').on(table.sessionId, table.eventStreamId, table.seq),
    uniqueIndex('session_events_event').on(table.sessionId, table.eventStreamId, table.eventId),
    uniqueIndex('session_events_source').on(
      table.sessionId,
      table.eventStreamId,
      table.sourceEventId,
    ),
    index('session_events_turn').on(table.sessionId, table.eventStreamId, table.turnId),
    index('session_events_unsent')
      .on(table.runtimeId, table.id)
      .where(sql`acked_at IS NULL AND pull_only = 0`),
  ],
);

/** Texts that arrived in pieces. A finished one is read as a single event. */
export const sessionTextSegments = sqliteTable(
  'session_text_segments',
  {
    sessionId: sessionId(),
    eventStreamId: text('event_stream_id').notNull(),
    /** The message that the pieces belong to. */
    targetEventId: text('target_event_id').notNull(),
    turnId: text('turn_id').notNull(),
    firstSeq: integer('first_seq').notNull(),
    lastSeq: integer('last_seq').notNull(),
    /** Whether the pieces cannot be joined, because one is missing or other events lie between them. */
    rawOnly: integer('raw_only', { mode: 'boolean' }).notNull(),
    closed: integer('closed', { mode: 'boolean' }).notNull().default(false),
    /** The event with the whole text, once it was joined. */
    payload: blob('payload', { mode: 'buffer' }),
  },
  (table) => [
    primaryKey({ columns: [table.sessionId, table.eventStreamId, table.targetEventId] }),
    index('session_text_segments_first').on(table.sessionId, table.eventStreamId, table.firstSeq),
  ],
);

/** The ids under which other devices know the working folders of the tasks. */
export const sessionWorkspaces = sqliteTable(
  'session_workspaces',
  {
    workspaceId: text('workspace_id').primaryKey(),
    sessionId: sessionId(),
    root: text('root').notNull(),
  },
  (table) => [uniqueIndex('session_workspaces_root').on(table.sessionId, table.root)],
);

/** The answers to requests of other devices, so that a repeated request is not carried out again. */
export const sessionOperationResults = sqliteTable(
  'session_operation_results',
  {
    identityKey: text('identity_key').notNull(),
    /** The kind of the operation. */
    scope: text('scope').notNull(),
    key: text('key').notNull(),
    /** The digest of the request. */
    fingerprint: text('fingerprint').notNull(),
    /** JSON. */
    response: text('response').notNull(),
    ...recordTimes(),
  },
  (table) => [
    primaryKey({ columns: [table.identityKey, table.scope, table.key] }),
    index('session_operation_results_created').on(table.createdAt),
  ],
);
