import { index, integer, real, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { recordId, recordTimes } from '../data/db/columns.ts';

/** The journal of what was remembered, reviewed and tidied. Rows are never changed. */
export const nudgeLogs = sqliteTable(
  'nudge_logs',
  {
    id: recordId(),
    identityKey: text('identity_key'),
    type: text('type').notNull(),
    reviewType: text('review_type').notNull(),
    title: text('title').notNull(),
    preview: text('preview'),
    awarenessTarget: text('awareness_target'),
    /** Null for reflections. */
    subChatId: text('sub_chat_id'),
    reviewId: text('review_id'),
    durationMs: integer('duration_ms'),
    isError: integer('is_error', { mode: 'boolean' }).notNull().default(false),
    errorMessage: text('error_message'),
    createdAt: integer('created_at', { mode: 'timestamp_ms' })
      .notNull()
      .$defaultFn(() => new Date()),
  },
  (table) => [index('nudge_logs_identity').on(table.identityKey, table.createdAt)],
);

/** The skills that a review of the user's conversations suggests to write or to change. */
export const skillSuggestions = sqliteTable(
  'skill_suggestions',
  {
    id: recordId(),
    skillName: text('skill_name').notNull(),
    action: text('action', { enum: ['create', 'update'] }).notNull(),
    summary: text('summary').notNull(),
    rationale: text('rationale'),
    confidence: real('confidence').notNull(),
    status: text('status', { enum: ['pending', 'evolving', 'evolved', 'dismissed', 'expired'] })
      .notNull()
      .default('pending'),
    /** The row belongs to the identity of this conversation's task. */
    sourceSubChatId: text('source_sub_chat_id').notNull(),
    /** The task in which the user carries the suggestion out. */
    evolutionChatId: text('evolution_chat_id'),
    /** For an update, the hash of `SKILL.md` when the suggestion was made. */
    skillFileHash: text('skill_file_hash'),
    expiresAt: integer('expires_at', { mode: 'timestamp_ms' }).notNull(),
    ...recordTimes(),
  },
  (table) => [
    index('skill_suggestions_source').on(table.sourceSubChatId, table.status),
    index('skill_suggestions_evolution').on(table.evolutionChatId),
  ],
);
