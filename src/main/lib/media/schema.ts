import { index, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { subChats } from '../data/chats/schema.ts';
import { recordId, recordTimes } from '../data/db/columns.ts';

/** One row for each submission. It is written first, so that even one with an unknown outcome can be looked up. */
export const mediaGenerationTasks = sqliteTable(
  'media_generation_tasks',
  {
    id: recordId(),
    subChatId: text('sub_chat_id')
      .notNull()
      .references(() => subChats.id, { onDelete: 'cascade' }),
    /** Null until the service has accepted the task. */
    upstreamTaskId: text('upstream_task_id'),
    sessionId: text('session_id').notNull(),
    turnId: text('turn_id').notNull(),
    toolCallId: text('tool_call_id').notNull(),
    route: text('route').notNull(),
    mediaType: text('media_type', { enum: ['image', 'video', 'music'] }).notNull(),
    model: text('model').notNull(),
    outputName: text('output_name'),
    artifactPurpose: text('artifact_purpose', { enum: ['deliverable', 'intermediate'] }),
    /** JSON: the audio settings of the request. */
    outputSettings: text('output_settings'),
    ...recordTimes(),
  },
  (table) => [index('media_generation_tasks_sub_chat').on(table.subChatId)],
);

export type MediaTaskRecord = typeof mediaGenerationTasks.$inferSelect;
