import { index, integer, sqliteTable, text, unique } from 'drizzle-orm/sqlite-core';

/** Words are sorted by their times, so whole seconds would not do. */
const exactTime = (name: string) =>
  integer(name, { mode: 'timestamp_ms' })
    .notNull()
    .$defaultFn(() => new Date());

/** What was dictated, and where the text went. */
export const voiceInputHistory = sqliteTable(
  'voice_input_history',
  {
    id: integer('id').primaryKey(),
    identityKey: text('identity_key').notNull(),
    rawText: text('raw_text').notNull(),
    finalText: text('final_text').notNull(),
    /** The application that received the text. */
    targetAppName: text('target_app_name'),
    insertMethod: text('insert_method').notNull(),
    insertStatus: text('insert_status').notNull(),
    errorMessage: text('error_message'),
    createdAt: exactTime('created_at'),
  },
  (table) => [index('voice_input_history_identity').on(table.identityKey, table.createdAt)],
);

/** The user's own words and names, which the recogniser is told to expect. */
export const voiceInputHotwords = sqliteTable(
  'voice_input_hotwords',
  {
    id: integer('id').primaryKey(),
    identityKey: text('identity_key').notNull(),
    text: text('text').notNull(),
    /** Tells whether two spellings are the same word. */
    normalizedText: text('normalized_text').notNull(),
    enabled: integer('enabled', { mode: 'boolean' }).notNull().default(true),
    source: text('source').notNull(),
    createdAt: exactTime('created_at'),
    /** Also the time of the last use. */
    updatedAt: exactTime('updated_at'),
  },
  (table) => [unique('voice_input_hotwords_word').on(table.identityKey, table.normalizedText)],
);
