import { blob, index, integer, sqliteTable, text, unique } from 'drizzle-orm/sqlite-core';

/** What the agent did in each turn, one row for each fact, encrypted for this computer. */
export const agentTrajectoryLog = sqliteTable(
  'agent_trajectory_log',
  {
    id: text('id').primaryKey(),
    subChatId: text('sub_chat_id').notNull(),
    turnId: text('turn_id').notNull(),
    /** Counts from 1 within each turn. */
    seq: integer('seq').notNull(),
    eventType: text('event_type').notNull(),
    sourceEventId: text('source_event_id').notNull(),
    payload: blob('payload', { mode: 'buffer' }).notNull(),
    occurredAt: integer('occurred_at', { mode: 'timestamp_ms' }).notNull(),
  },
  (table) => [
    unique('agent_trajectory_log_event').on(table.subChatId, table.sourceEventId),
    unique('agent_trajectory_log_order').on(table.subChatId, table.turnId, table.seq),
    index('agent_trajectory_log_age').on(table.occurredAt),
  ],
);
